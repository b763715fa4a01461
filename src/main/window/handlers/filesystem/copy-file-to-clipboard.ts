/*
 * Picks the clipboard form of a file by its extension, reads the file through the given file
 * system and tells which form was written. Pictures are decoded by the platform shell before they
 * reach the clipboard.
 */
import type { ShellImage } from "../../../../shell/api/shell.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../../core/platform/platform-shell.ts";
import type { FileSystemInterface } from "../../files/file-system-interface.ts";

const IMAGE_EXTENSIONS = ["png", "jpg", "jpeg", "bmp", "webp", "ico"];
const TEXT_EXTENSIONS = ["txt", "md", "json", "csv"];

/** Puts a picture or a text on the clipboard. Other files have no form there: nothing is answered for them. */
export async function copyFileToClipboard(
  path: string,
  files: FileSystemInterface,
  logger: NamedLogger,
): Promise<"image" | "text" | undefined> {
  // "a.tar.PNG" gives "png". Splitting yields at least one piece, so the assertion holds; a path
  // without a dot is compared whole.
  const extension = path.split(".").at(-1)!.toLowerCase();
  const { clipboard } = getPlatformShell();
  if (IMAGE_EXTENSIONS.includes(extension)) {
    await clipboard.writeImage(readImage(await files.readFileToBuffer(path), extension, logger));
    return "image";
  }
  if (TEXT_EXTENSIONS.includes(extension)) {
    await clipboard.writeText(await files.readTextFile(path));
    return "text";
  }
  return undefined;
}

function readImage(bytes: Buffer, extension: string, logger: NamedLogger): ShellImage {
  const shell = getPlatformShell();
  const image = shell.image(bytes);
  // Eight bytes make sixteen hex digits, enough to compare the start of the file with its
  // extension in the log.
  const firstBytes = bytes.subarray(0, 8).toString("hex");
  logger.info("Image read for the clipboard", {
    byteLength: bytes.length,
    firstBytes,
    isEmpty: image.isEmpty(),
    size: image.size(),
  });
  if (!image.isEmpty()) return image;
  // The name may tell the format that the bytes don't.
  const named = shell.image(`data:image/${extension};base64,${bytes.toString("base64")}`);
  // Throwing here means that writeImage is not reached with an empty picture.
  if (named.isEmpty()) throw new Error("Failed to create valid image from buffer");
  return named;
}
