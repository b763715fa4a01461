import { AgentIpcChannel } from "../../../../../shared/channels/agent.ts";
import { decodeText } from "../../../../../shared/decode-text.ts";
import { TEXT_ONLY } from "../../../../../shared/models/model-table.ts";
import { ask } from "../../bridge/ask.ts";
import { writeLog } from "../../bridge/write-log.ts";
import { notify } from "../../notifications/notify.ts";
import { explainBriefly } from "../../problems/explain-problem.ts";
import { toUpload } from "./attachment.ts";
import { attach, noteChars } from "./draft.ts";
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

interface KeptFile {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly file: File;
}

export async function attachFiles(key: string, files: readonly File[]): Promise<void> {
  const kept: KeptFile[] = [];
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
      const attached = { id, name: file.name || "Pasted", type };
      attach(key, [{ kind: "file", ...attached, size: file.size }]);
      kept.push({ ...attached, file });
    } catch (error) {
      const isGone = error instanceof DOMException && error.name !== "QuotaExceededError";
      const reason = isGone ? "It is a folder, or can’t be read any more." : explainBriefly(error);
      notify("error", `“${file.name}” could not be attached. ${reason}`);
    }
  }
  for (const file of kept) await countText(key, file);
}

/** Reading a long document takes a while, in which one can go on writing. */
async function countText(key: string, { file, ...described }: KeptFile): Promise<void> {
  if (!TEXT_ONLY.supportedMimeTypes.includes(described.type)) return;
  try {
    const upload = await toUpload(file, described);
    const { count } = await ask(AgentIpcChannel.COUNT_TEXT_OF_FILE, upload);
    noteChars(key, described.id, count);
  } catch (error) {
    // Who sends too much is told so with the answer.
    writeLog("warn", "The text of a file could not be counted", { error });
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
  const known = TYPES[file.name.split(".").at(-1)?.toLowerCase() ?? ""];
  if (known) return known;
  if (file.type.startsWith("image/") && file.type !== "image/svg+xml") return file.type;
  const beginning = new Uint8Array(await file.slice(0, BYTES_TO_JUDGE).arrayBuffer());
  // Hardly any other file has so many bytes without a zero.
  const isText = !decodeText(beginning).includes("\0");
  return isText ? "text/plain" : file.type || "application/octet-stream";
}
