package com.tolvane.assistant;

import android.content.ActivityNotFoundException;
import android.content.Intent;
import android.content.pm.PackageInfo;
import android.content.pm.PackageManager;
import android.net.Uri;
import androidx.core.content.FileProvider;
import com.getcapacitor.Plugin;
import com.getcapacitor.PluginCall;
import com.getcapacitor.PluginMethod;
import com.getcapacitor.annotation.CapacitorPlugin;
import java.io.File;
import java.util.Arrays;
import java.util.HashSet;

/** Opens a downloaded update of the app in the phone's package installer, which asks the user for confirmation. */
@CapacitorPlugin(name = "PackageInstaller")
public class PackageInstallerPlugin extends Plugin {

    @PluginMethod
    public void install(PluginCall call) {
        File file = new File(String.valueOf(Uri.parse(call.getString("file", "")).getPath()));
        if (!isUpdate(file)) {
            call.reject("No update of this app: " + file);
            return;
        }
        Uri shared = FileProvider.getUriForFile(getContext(), getContext().getPackageName() + ".fileprovider", file);
        Intent intent = new Intent(Intent.ACTION_VIEW);
        intent.setDataAndType(shared, "application/vnd.android.package-archive");
        // in a separate task, the installer stays open while it replaces the app
        intent.addFlags(Intent.FLAG_GRANT_READ_URI_PERMISSION | Intent.FLAG_ACTIVITY_NEW_TASK);
        try {
            getActivity().startActivity(intent);
            call.resolve();
        } catch (ActivityNotFoundException error) {
            call.reject("This phone installs no packages", error);
        }
    }

    /**
     * Whether a file is an undamaged package of this app, signed with the same key. Android verifies the whole file when it
     * reads the signatures. `GET_SIGNATURES` is deprecated, but its successor only works for files since Android 11.
     */
    @SuppressWarnings("deprecation")
    private boolean isUpdate(File file) {
        PackageManager packages = getContext().getPackageManager();
        String name = getContext().getPackageName();
        PackageInfo update = packages.getPackageArchiveInfo(file.getPath(), PackageManager.GET_SIGNATURES);
        if (update == null || update.signatures == null || !name.equals(update.packageName)) return false;
        try {
            PackageInfo installed = packages.getPackageInfo(name, PackageManager.GET_SIGNATURES);
            return new HashSet<>(Arrays.asList(installed.signatures)).equals(new HashSet<>(Arrays.asList(update.signatures)));
        } catch (PackageManager.NameNotFoundException error) {
            return false;
        }
    }
}
