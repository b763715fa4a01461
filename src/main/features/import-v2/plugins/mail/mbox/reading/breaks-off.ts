import { extractContentTypeInfo } from "../conversion/decode-headers.ts";
import type { MboxMessage } from "./mbox-message.ts";

const IS_FILE =
  /^content-(?:disposition:[ \t]*attachment|transfer-encoding:[ \t]*base64|type:[ \t]*(?!text|multipart|message)\w)/im;

/** Whether a message ends within an attachment, as the last one does when its archive was cut off. */
export function breaksOff({ headers, content }: MboxMessage): boolean {
  const { boundary } = extractContentTypeInfo(headers.get("content-type")?.[0] ?? "");
  if (boundary === undefined || content.includes(`\n--${boundary}--`)) return false;
  const start = content.lastIndexOf(`\n--${boundary}\n`);
  return start !== -1 && IS_FILE.test(content.toString("latin1", start));
}
