import { closeSync, openSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

export interface FullDiskAccessStatus {
  readonly available: boolean;
  /** Absent when access was proven. */
  readonly reason?: "not-macos" | "file-not-found" | "no-permission";
}

export interface PlatformInfo {
  readonly os: NodeJS.Platform;
  readonly isMacOS: boolean;
  readonly isWindows: boolean;
  readonly isLinux: boolean;
}

/** Which of the imports that read another program's own files can work here. */
export interface ImportCapabilities {
  readonly imessage: boolean;
  readonly appleNotes: boolean;
  readonly iphoneBackup: boolean;
}

export interface SystemCapabilitiesSnapshot {
  readonly fullDiskAccess: FullDiskAccessStatus;
  readonly platform: PlatformInfo;
  readonly imports: ImportCapabilities;
  /** Milliseconds since the epoch. */
  readonly checkedAt: number;
}

const IMESSAGE_DB_PATH = join(homedir(), "Library/Messages/chat.db");
const APPLE_NOTES_DB_PATH = join(
  homedir(),
  "Library/Group Containers/group.com.apple.notes/NoteStore.sqlite",
);

/** What the system lets us do. Each answer is probed afresh: a permission can be granted at any time. */
export const SystemCapabilities = {
  getCapabilities(): SystemCapabilitiesSnapshot {
    const platform = SystemCapabilities.getPlatformInfo();
    const fullDiskAccess = SystemCapabilities.checkFullDiskAccess();
    const imports = SystemCapabilities.getImportCapabilities(platform, fullDiskAccess);
    return { fullDiskAccess, platform, imports, checkedAt: Date.now() };
  },

  checkFullDiskAccess(): FullDiskAccessStatus {
    if (process.platform !== "darwin") return { available: true, reason: "not-macos" };
    const reason = findObstacle(IMESSAGE_DB_PATH);
    return reason ? { available: false, reason } : { available: true };
  },

  checkAppleNotesAccess(): boolean {
    return process.platform === "darwin" && findObstacle(APPLE_NOTES_DB_PATH) === undefined;
  },

  /** Whether the system keeps us from opening a file or folder. One that is missing is not refused. */
  isRefused(path: string): boolean {
    return findObstacle(path) === "no-permission";
  },

  getPlatformInfo(): PlatformInfo {
    const os = process.platform;
    return { os, isMacOS: os === "darwin", isWindows: os === "win32", isLinux: os === "linux" };
  },

  getImportCapabilities(platform: PlatformInfo, fullDiskAccess: FullDiskAccessStatus): ImportCapabilities {
    return {
      imessage: platform.isMacOS && fullDiskAccess.available,
      appleNotes: platform.isMacOS && SystemCapabilities.checkAppleNotesAccess(),
      iphoneBackup: platform.isMacOS || platform.isWindows,
    };
  },

  /** Does nothing on other systems than macOS. */
  async openFullDiskAccessSettings(): Promise<void> {
    await getPlatformShell().system.openFullDiskAccessSettings();
  },
};

// macOS lets a file without permission pass an access test and refuses only to open it.
function findObstacle(path: string): "file-not-found" | "no-permission" | undefined {
  try {
    closeSync(openSync(path, "r"));
    return undefined;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT" ? "file-not-found" : "no-permission";
  }
}
