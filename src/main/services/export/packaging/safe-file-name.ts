import { cutToBytes } from "../../../libs/cut-to-bytes.ts";

/** Systems take 255, and copies add something to a name. */
const LONGEST_NAME_BYTES = 240;

const REFUSED_CHARACTERS = /[\p{Cc}<>:"/\\|?*]/gu;
/** Most systems and note apps hide files whose names begin so. */
const HIDDEN_NAME = /^\./;
const RESERVED_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9¹²³])(?=\.|$)/i;

/** A name that every system accepts, as near to the wanted one as can be. Empty when nothing usable is left. */
export function safeFileName(stem: string, extension = ""): string {
  const clean = stem.toWellFormed().normalize("NFC").replace(REFUSED_CHARACTERS, "-");
  const fitting = cutToBytes(clean, LONGEST_NAME_BYTES - Buffer.byteLength(extension));
  // Windows drops blanks and dots at the end, and then finds the file no more.
  const trimmed = fitting.trimStart().replace(/[\s.]+$/, "");
  if (trimmed === "") return "";
  return trimmed.replace(RESERVED_NAME, "_$&").replace(HIDDEN_NAME, "_") + extension;
}
