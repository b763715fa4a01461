/*
 * Turns files into attachments of one draft. Each file passes a size check, gets a type and is
 * stored under a fresh id before the draft learns of it, so that no attachment is added whose
 * content failed to be kept. Files go one after another, and a refusal or a failure is told in a
 * notice without holding up the rest.
 */
import { decodeText } from "../../../../../shared/decode-text.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { attach } from "./draft.ts";
import { keepFile } from "./kept-files.ts";

/** No model takes larger ones. */
const MOST_BYTES = 25 * 1024 * 1024;
const BYTES_TO_JUDGE = 8192;
const OFFICE = "application/vnd.openxmlformats-officedocument";

const TYPES: Readonly<Record<string, string>> = {
  pdf: "application/pdf",
  md: "text/markdown",
  csv: "text/csv",
  json: "application/json",
  docx: `${OFFICE}.wordprocessingml.document`,
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  pptx: `${OFFICE}.presentationml.presentation`,
};

export async function attachFiles(key: string, files: readonly File[]): Promise<void> {
  for (const file of files) {
    try {
      const refusal = findRefusal(file);
      if (refusal) {
        notify("warning", refusal);
        continue;
      }
      const id = crypto.randomUUID();
      const type = await tellType(file);
      await keepFile(id, file);
      attach(key, [{ kind: "file", id, name: file.name || "Pasted", type, size: file.size }]);
    } catch (error) {
      // A full store also fails with a `DOMException`, but it says nothing about the file, so it
      // is explained as itself.
      const isGone = error instanceof DOMException && error.name !== "QuotaExceededError";
      const reason = isGone ? "It is a folder, or can’t be read any more." : explainBriefly(error);
      notify("error", `“${file.name}” could not be attached. ${reason}`);
    }
  }
}

function findRefusal({ name, size }: File): string | undefined {
  if (size === 0) return `“${name}” is empty.`;
  if (size > MOST_BYTES) {
    return `“${name}” is larger than 25 MB, which no model takes. Import it instead, then ask about it.`;
  }
  return undefined;
}

/** Whatever reads as text is text, such as the code of a program. */
async function tellType(file: File): Promise<string> {
  // "Report.PDF" gives "pdf". A name without a dot is looked up whole.
  const known = TYPES[file.name.split(".").at(-1)?.toLowerCase() ?? ""];
  if (known) return known;
  // SVG is markup, so it goes on to the check below and comes out as plain text.
  if (file.type.startsWith("image/") && file.type !== "image/svg+xml") return file.type;
  const beginning = new Uint8Array(await file.slice(0, BYTES_TO_JUDGE).arrayBuffer());
  // Hardly any other file has so many bytes without a zero.
  const isText = !decodeText(beginning).includes("\0");
  return isText ? "text/plain" : file.type || "application/octet-stream";
}
