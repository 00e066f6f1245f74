package com.tolvane.assistant;

import android.bluetooth.BluetoothAdapter;
import android.content.BroadcastReceiver;
import android.content.Context;
import android.content.Intent;
import android.content.IntentFilter;
import android.os.Bundle;
import android.webkit.WebSettings;
import com.getcapacitor.BridgeActivity;
import com.getcapacitor.Logger;
import com.getcapacitor.Plugin;
import java.lang.reflect.Field;
import java.util.Map;

public class MainActivity extends BridgeActivity {

    @Override
    public void onCreate(Bundle savedInstanceState) {
        registerPlugin(PackageInstallerPlugin.class);
        super.onCreate(savedInstanceState);
    }

    /** Not called on a phone without a web view. Such a phone has no bridge either. */
    @Override
    protected void load() {
        super.load();
        // limits the text size from the phone's settings: with larger text, numbers would be wider than their lines
        WebSettings settings = getBridge().getWebView().getSettings();
        settings.setTextZoom(Math.min(settings.getTextZoom(), 150));
        registerReceiver(bluetoothSwitched, new IntentFilter(BluetoothAdapter.ACTION_STATE_CHANGED));
    }

    @Override
    public void onDestroy() {
        if (getBridge() != null) unregisterReceiver(bluetoothSwitched);
        super.onDestroy();
    }

    private final BroadcastReceiver bluetoothSwitched = new BroadcastReceiver() {
        @Override
        public void onReceive(Context context, Intent intent) {
            int state = intent.getIntExtra(BluetoothAdapter.EXTRA_STATE, 0);
            // `execute` uses the thread on which the plugins run
            if (state == BluetoothAdapter.STATE_OFF) getBridge().execute(MainActivity.this::forgetLinks);
        }
    };

    /**
     * Makes the Bluetooth plugin forget all connections. Many phones close them when Bluetooth is switched off, but don't tell
     * the plugin. It would then treat them as open, never connect again, and print nothing. The plugin has no method for this:
     * even its `disconnect` waits for the phone to confirm.
     */
    private void forgetLinks() {
        try {
            Plugin bluetooth = getBridge().getPlugin("BluetoothLe").getInstance();
            Field links = bluetooth.getClass().getDeclaredField("deviceMap");
            links.setAccessible(true);
            ((Map<?, ?>) links.get(bluetooth)).clear();
        } catch (ReflectiveOperationException error) {
            Logger.error("The links of Bluetooth stay", error);
        }
    }
}
