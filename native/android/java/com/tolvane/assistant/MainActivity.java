package com.tolvane.assistant;

import android.bluetooth.BluetoothAdapter;
import android.content.BroadcastReceiver;
import android.content.Context;
import android.content.Intent;
import android.content.IntentFilter;
import android.graphics.Color;
import android.os.Build;
import android.os.Bundle;
import android.view.View;
import android.webkit.WebSettings;
import androidx.core.graphics.Insets;
import androidx.core.view.ViewCompat;
import androidx.core.view.WindowInsetsCompat;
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

    /** On a phone without a web view, this isn't called, and `getBridge` returns null. */
    @Override
    protected void load() {
        super.load();
        // Limits the text size that the user has set for the phone. With larger text, numbers wouldn't fit into their lines.
        WebSettings settings = getBridge().getWebView().getSettings();
        settings.setTextZoom(Math.min(settings.getTextZoom(), 150));
        // the navigation bar is white, too, except on Android 7, which can only show white buttons there
        if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.O) getWindow().setNavigationBarColor(Color.WHITE);
        // since Android 15, the window also extends behind the system bars and the keyboard
        if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.VANILLA_ICE_CREAM) {
            ViewCompat.setOnApplyWindowInsetsListener(findViewById(android.R.id.content), MainActivity::avoidCoveredEdges);
        }
        registerReceiver(bluetoothStateReceiver, new IntentFilter(BluetoothAdapter.ACTION_STATE_CHANGED));
    }

    /** Makes the content smaller, so that the system bars, the keyboard and the notch don't cover it. */
    private static WindowInsetsCompat avoidCoveredEdges(View content, WindowInsetsCompat insets) {
        int types = WindowInsetsCompat.Type.systemBars() | WindowInsetsCompat.Type.displayCutout() | WindowInsetsCompat.Type.ime();
        Insets covered = insets.getInsets(types);
        content.setPadding(covered.left, covered.top, covered.right, covered.bottom);
        // otherwise, the web view would make the page smaller a second time
        return new WindowInsetsCompat.Builder(insets).setInsets(types, Insets.NONE).build();
    }

    @Override
    public void onDestroy() {
        if (getBridge() != null) unregisterReceiver(bluetoothStateReceiver);
        super.onDestroy();
    }

    private final BroadcastReceiver bluetoothStateReceiver = new BroadcastReceiver() {
        @Override
        public void onReceive(Context context, Intent intent) {
            int state = intent.getIntExtra(BluetoothAdapter.EXTRA_STATE, 0);
            // `execute` runs this on the same thread as the plugins
            if (state == BluetoothAdapter.STATE_OFF) getBridge().execute(MainActivity.this::forgetConnections);
        }
    };

    /**
     * Makes the Bluetooth plugin forget all connections. Many phones close them when Bluetooth is switched off, but don't tell
     * the plugin. The plugin would then use the old connections forever, and nothing would be printed. It has no method to
     * forget them: even `disconnect` waits until the phone confirms.
     */
    private void forgetConnections() {
        try {
            Plugin bluetooth = getBridge().getPlugin("BluetoothLe").getInstance();
            Field connections = bluetooth.getClass().getDeclaredField("deviceMap");
            connections.setAccessible(true);
            ((Map<?, ?>) connections.get(bluetooth)).clear();
        } catch (ReflectiveOperationException error) {
            Logger.error("Can't clear the Bluetooth connections", error);
        }
    }
}
