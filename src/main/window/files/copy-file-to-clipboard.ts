import { readFile } from "node:fs/promises";
import { COPIED_PICTURES, COPIED_TEXTS, endingOf } from "../../../../shared/copied-files.ts";
import { decodeText } from "../../../../shared/decode-text.ts";
import type { ShellImage } from "../../../shell/api/shell.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { getPlatformShell } from "../../core/platform/platform-shell.ts";

/** "named-image" stands for a picture whose format only its name tells. */
export type ClipboardContent = "image" | "named-image" | "text";

/** Puts a picture or a text on the clipboard. Other files have no form there: nothing is answered for them. */
export async function copyFileToClipboard(
  path: string,
  logger: NamedLogger,
): Promise<ClipboardContent | undefined> {
  const extension = endingOf(path);
  if (COPIED_PICTURES.includes(extension)) {
    logger.info("Copying image file", { path, extension });
    return copyImage(await readFile(path), extension, logger);
  }
  if (COPIED_TEXTS.includes(extension)) {
    await getPlatformShell().clipboard.writeText(decodeText(await readFile(path)));
    return "text";
  }
  logger.debug("Unsupported clipboard file extension", { path, extension });
  return undefined;
}

async function copyImage(bytes: Buffer, extension: string, logger: NamedLogger): Promise<ClipboardContent> {
  const shell = getPlatformShell();
  const header = bytes.subarray(0, 8).toString("hex");
  logger.info("Image buffer received", { bufferSize: bytes.length, header });
  const image = shell.image(bytes);
  logger.info("Native image created", describe(image));
  if (!image.isEmpty()) {
    await shell.clipboard.writeImage(image);
    // A photo takes seconds to come back: nobody waits for a line of the log.
    void logClipboardImage(logger);
    return "image";
  }
  const named = shell.image(`data:image/${extension};base64,${bytes.toString("base64")}`);
  if (named.isEmpty()) throw new Error("Failed to create valid image from buffer");
  await shell.clipboard.writeImage(named);
  logger.info("Successfully copied using alternative method", { size: named.size() });
  return "named-image";
}

async function logClipboardImage(logger: NamedLogger): Promise<void> {
  try {
    logger.info("Clipboard content check", describe(await getPlatformShell().clipboard.readImage()));
  } catch (error) {
    logger.warn("The clipboard's image could not be checked", { error });
  }
}

function describe(image: ShellImage) {
  return { isEmpty: image.isEmpty(), size: image.size() };
}
