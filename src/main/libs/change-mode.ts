import { chmod, stat } from "node:fs/promises";

const FOR_OTHERS = 0o077;

/**
 * Drives that know no rights of files, such as network shares and FAT sticks, refuse to change them. That fails only where
 * others could then read what is meant for its owner alone.
 */
export async function changeMode(path: string, mode: number): Promise<void> {
  try {
    await chmod(path, mode);
  } catch (error) {
    const isPrivate = (mode & FOR_OTHERS) === 0;
    if (isPrivate && (await stat(path)).mode & FOR_OTHERS) throw error;
  }
}
