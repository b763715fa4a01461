/*
 * Answers questions about disks and files from the file system, and opens the macOS settings for
 * full disk access.
 */
import { lstat, statfs } from "node:fs/promises";
import type { ShellOpeners, ShellSystem } from "../api/shell.ts";

const FULL_DISK_ACCESS_PANE = "x-apple.systempreferences:com.apple.preference.security?Privacy_AllFiles";

export class DesktopSystem implements ShellSystem {
  readonly #openers: ShellOpeners;

  constructor(openers: ShellOpeners) {
    this.#openers = openers;
  }

  async freeBytes(path: string): Promise<number> {
    // Multiplied as bigints, then turned into a number: 1,000 blocks of 4,096 bytes give
    // 4,096,000. Beyond 2^53 the result is rounded.
    const { bavail, bsize } = await statfs(path, { bigint: true });
    return Number(bavail * bsize);
  }

  async fileIdentity(path: string): Promise<{ device: bigint; inode: bigint }> {
    // `lstat` identifies a symbolic link itself, not its target. Bigints keep large inode numbers
    // exact.
    const { dev, ino } = await lstat(path, { bigint: true });
    return { device: dev, inode: ino };
  }

  async openFullDiskAccessSettings(): Promise<void> {
    // On other systems this resolves without doing anything.
    if (process.platform === "darwin") await this.#openers.openExternal(FULL_DISK_ACCESS_PANE);
  }
}
