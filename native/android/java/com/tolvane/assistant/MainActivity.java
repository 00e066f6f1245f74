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

    /** A phone without a web view doesn't come here. */
    @Override
    protected void load() {
        super.load();
        // the phone's own setting: larger texts would push figures over the edge of their lines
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
            // on the thread on which plugins work
            if (state == BluetoothAdapter.STATE_OFF) getBridge().execute(MainActivity.this::forgetLinks);
        }
    };

    /**
     * Many phones end all links with Bluetooth, and don't tell the plugin. It would take them for up ever after, make none
     * anew, and print nothing. It has no way of its own to forget them: even its "disconnect" waits for the phone's word.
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
