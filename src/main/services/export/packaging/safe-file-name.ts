import { cutToBytes } from "../../../libs/cut-to-bytes.ts";

/** Systems take 255, and copies add something to a name. */
const LONGEST_NAME_BYTES = 240;

/** They turn around what follows, so that a program looks like a picture. */
const TURNING_SIGNS = /[\u202A-\u202E\u2066-\u2069]/g;
const REFUSED_CHARACTERS = /[\p{Cc}<>:"/\\|?*]/gu;
/** Most systems and note apps hide files whose names begin so. */
const HIDDEN_NAME = /^\./;
const RESERVED_NAME = /^(?:con|prn|aux|nul|conin\$|conout\$|(?:com|lpt)[0-9¹²³])(?=\.|$)/i;

/** A name that every system accepts, as near to the wanted one as can be. Empty when nothing usable is left. */
export function safeFileName(stem: string, extension = ""): string {
  const shown = stem.toWellFormed().normalize("NFC").replace(TURNING_SIGNS, "");
  const clean = shown.replace(REFUSED_CHARACTERS, "-");
  const fitting = cutToBytes(clean, LONGEST_NAME_BYTES - Buffer.byteLength(extension));
  // Windows drops blanks and dots at the end, and then finds the file no more.
  const trimmed = fitting.trimStart().replace(/[\s.]+$/, "");
  if (trimmed === "") return "";
  return trimmed.replace(RESERVED_NAME, "_$&").replace(HIDDEN_NAME, "_") + extension;
}
