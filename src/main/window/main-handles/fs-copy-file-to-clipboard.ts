import { z } from "zod";
import { messageOf } from "../../libs/message-of.ts";
import { copyFileToClipboard } from "../files/copy-file-to-clipboard.ts";
import { readRequest } from "../handlers/read-request.ts";
import { mainHandlesLogger } from "./main-handles-logger.ts";

export type ClipboardAnswer =
  | { readonly success: true; readonly message: string; readonly payload: { readonly path: string } }
  | {
      readonly success: false;
      readonly message: string;
      readonly error: unknown;
      readonly payload?: unknown;
    };

const FileSchema = z.object({ path: z.string().min(1) });
const UNSUPPORTED = "Unsupported file type for clipboard operation";
const MESSAGES = {
  image: "Successfully copied image file",
  "named-image": "Successfully copied using alternative method",
  text: "Successfully copied text file",
};

export async function fsCopyFileToClipboard(payload: unknown): Promise<ClipboardAnswer> {
  try {
    const { path } = readRequest(FileSchema, payload);
    const content = await copyFileToClipboard(path, mainHandlesLogger);
    if (content) return { success: true, message: MESSAGES[content], payload: { path } };
    return { success: false, message: UNSUPPORTED, error: new Error(UNSUPPORTED) };
  } catch (error) {
    const message = `Failed to copy file to clipboard: ${messageOf(error)}`;
    mainHandlesLogger.error(message, { path: (Object(payload) as { path?: unknown }).path });
    return { success: false, message, error, payload };
  }
}
