import type { ReconstructionLossinessNote } from "../packaging/package-sidecar.ts";
import type { StoredMail } from "./stored-mails.ts";

export const REASSEMBLY_NOTE: ReconstructionLossinessNote = {
  code: "RECONSTRUCTION_NORMALIZED",
  message:
    "Mbox was reassembled from per-email raw content because the source archive was missing. Line endings, header order, and `From `-line escaping may differ from the original.",
};

const LINE_FEED = 10;
const SEPARATOR_DATE = "Thu Jan 01 00:00:00 1970";
/** Such lines would begin a new message. Readers take one mark away again. */
const SEPARATOR_LIKE = /(^|\n)(>*From )/g;

/** Gives the messages one after the other as parts of an mbox file. */
export async function* reassembleMboxFromBlocks(mails: AsyncIterable<StoredMail>): AsyncGenerator<Buffer> {
  for await (const { sourceUid, rawContent } of mails) {
    yield Buffer.from(mboxSeparatorLine(sourceUid));
    const message = Buffer.from(rawContent, "base64");
    yield Buffer.from(message.toString("latin1").replace(SEPARATOR_LIKE, "$1>$2"), "latin1");
    if (message.at(-1) !== LINE_FEED) yield Buffer.from("\r\n");
  }
}

/** The sender's place holds no blanks. */
function mboxSeparatorLine(sourceUid: string): string {
  return `From ${sourceUid.replace(/\s+/g, "-") || "-"} ${SEPARATOR_DATE}\r\n`;
}
