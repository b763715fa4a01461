import { homedir } from "node:os";
import { normalizeToForwardSlash } from "../../../shared/vocabulary/normalize-to-forward-slash.ts";

export type CloudSyncDetection =
  | { readonly detected: false }
  | {
      readonly detected: true;
      readonly provider: "icloud" | "onedrive" | "dropbox" | "google-drive" | "unknown";
      readonly uncertain?: true;
      /** For the window. */
      readonly message: string;
    };

const ONEDRIVE = /^OneDrive(?:\s-\s.+)?$/;
const DROPBOX = /^Dropbox(?:\s\(.+\))?$/;
const GOOGLE_DRIVE =
  /\/Volumes\/GoogleDrive|\/Library\/CloudStorage\/GoogleDrive|^[A-Z]:\/(?:My Drive|Shared drives)(?:\/|$)/;
/** Where macOS keeps the folders of cloud services. */
const ON_MAC = "/Library/CloudStorage/";
const SOME_PROVIDER = /(?:^|\s)(?:Sync|CloudStorage)$/i;

/** Whether the files at a path may only be there once something reads them. */
export function detectCloudSyncProvider(path: string, homeFolder = homedir()): CloudSyncDetection {
  const slashed = normalizeToForwardSlash(path);
  const home = `${normalizeToForwardSlash(homeFolder).replace(/\/$/, "")}/`;
  const names = slashed.split("/").filter(Boolean);
  const homeChild = slashed.startsWith(home) ? (slashed.slice(home.length).split("/")[0] ?? "") : "";

  if (slashed.includes("/Library/Mobile Documents/com~apple~CloudDocs")) {
    const message =
      "This path is under iCloud Drive. Files may be online-only placeholders that download on access.";
    return { detected: true, provider: "icloud", message };
  }
  if (ONEDRIVE.test(homeChild) || slashed.includes(`${ON_MAC}OneDrive`)) {
    const message = "This path is under OneDrive. Files may be online-only placeholders (Files-On-Demand).";
    return { detected: true, provider: "onedrive", message };
  }
  if (names.some((name) => ONEDRIVE.test(name))) {
    const message =
      "This path appears to be under a relocated OneDrive mirror. Files may be online-only placeholders (Files-On-Demand).";
    return { detected: true, provider: "onedrive", uncertain: true, message };
  }
  if (DROPBOX.test(homeChild)) {
    const message = "This path is under Dropbox. Files may be online-only placeholders (Smart Sync).";
    return { detected: true, provider: "dropbox", message };
  }
  if (names.some((name) => DROPBOX.test(name))) {
    const message =
      "This path appears to be under a relocated Dropbox mirror. Files may be online-only placeholders (Smart Sync).";
    return { detected: true, provider: "dropbox", uncertain: true, message };
  }
  if (GOOGLE_DRIVE.test(slashed)) {
    const message = "This path is under Google Drive. Files may stream from the cloud on access.";
    return { detected: true, provider: "google-drive", message };
  }
  if (SOME_PROVIDER.test(names.at(-1) ?? "") || slashed.includes(ON_MAC)) {
    const message =
      "This folder name suggests a cloud-sync provider may be present. Some files might be online-only.";
    return { detected: true, provider: "unknown", uncertain: true, message };
  }
  return { detected: false };
}
