package com.tolvane.assistant;

import android.os.Bundle;
import android.webkit.WebSettings;
import com.getcapacitor.BridgeActivity;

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
    }
}
