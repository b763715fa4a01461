import { posix } from "node:path";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { extractPointerFromFilename } from "./asset-pointer.ts";
import type { ChatGptMessage } from "./export-records.ts";

/** How attached files were called by those who attached them. Exports name the files themselves by ids. */
export class AttachmentNames {
  readonly #names = new Map<string, string>();

  noteMessage({ metadata }: ChatGptMessage): void {
    for (const { id, name } of metadata.attachments ?? []) if (id) this.#note(id, name);
  }

  /** The export's own list, by file. It holds over what messages say. */
  noteList(list: PlainRecord): void {
    for (const [file, name] of Object.entries(list)) this.#note(file, name);
  }

  nameOf(file: string): string | undefined {
    return this.#names.get(idOf(file));
  }

  #note(file: string, name: unknown): void {
    if (typeof name === "string" && name.trim() !== "") this.#names.set(idOf(file), name);
  }
}

/** The same for a file and for all forms in which messages hold its id. */
function idOf(file: string): string {
  const name = posix.basename(file);
  return (extractPointerFromFilename(name) || name).replace(/^file[-_]/, "");
}
