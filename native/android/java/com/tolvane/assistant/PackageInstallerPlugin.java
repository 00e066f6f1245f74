package com.tolvane.assistant;

import android.content.ActivityNotFoundException;
import android.content.Intent;
import android.content.pm.PackageInfo;
import android.content.pm.PackageManager;
import android.net.Uri;
import android.os.Build;
import androidx.core.content.FileProvider;
import com.getcapacitor.Plugin;
import com.getcapacitor.PluginCall;
import com.getcapacitor.PluginMethod;
import com.getcapacitor.annotation.CapacitorPlugin;
import java.io.File;
import java.util.Arrays;
import java.util.HashSet;

/** Hands a downloaded update to the system's installer, which asks the user. */
@CapacitorPlugin(name = "PackageInstaller")
public class PackageInstallerPlugin extends Plugin {

    @PluginMethod
    public void install(PluginCall call) {
        File file = new File(String.valueOf(Uri.parse(call.getString("file", "")).getPath()));
        if (!isUpdate(file)) {
            call.reject("No update of this app: " + file);
            return;
        }
        Uri shared;
        if (Build.VERSION.SDK_INT >= Build.VERSION_CODES.N) {
            shared = FileProvider.getUriForFile(getContext(), getContext().getPackageName() + ".fileprovider", file);
        } else {
            // the installer of Android 6 takes only the file itself, which it has to be allowed to read
            file.setReadable(true, false);
            shared = Uri.fromFile(file);
        }
        Intent intent = new Intent(Intent.ACTION_VIEW);
        intent.setDataAndType(shared, "application/vnd.android.package-archive");
        // in a task of its own, the installer outlives the app that it replaces
        intent.addFlags(Intent.FLAG_GRANT_READ_URI_PERMISSION | Intent.FLAG_ACTIVITY_NEW_TASK);
        try {
            getActivity().startActivity(intent);
            call.resolve();
        } catch (ActivityNotFoundException error) {
            call.reject("This phone installs no packages", error);
        }
    }

    /**
     * Whether a file is this app, whole and signed by the same hand. Reading the signature of a file checks all of its
     * bytes; before Android 11 only the old form of the question does.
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
