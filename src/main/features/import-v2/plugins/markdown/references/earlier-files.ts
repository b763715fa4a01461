import { posix } from "node:path";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import type { EarlierSource } from "../../../shared/source-files/earlier-source.ts";
import type { Reference } from "./references-in.ts";

/** The pictures and other files that the vault has of a source's notes, for those that this import can't look at. */
export class EarlierFiles {
  readonly #source: EarlierSource | undefined;
  readonly #namesInICloud: ReadonlySet<string> | undefined;
  /** The blocks of a note come one after the other. */
  #last: { readonly notePath: string; readonly files: readonly ComponentEntity[] } | undefined;

  /** Without `namesInICloud`, only a piece of the source was chosen, and any file may lie beside that. */
  constructor(source: EarlierSource | undefined, namesInICloud?: ReadonlySet<string>) {
    this.#source = source;
    this.#namesInICloud = namesInICloud;
  }

  find({ link }: Reference, notePath: string, blockUid: string): ComponentEntity | undefined {
    const name = nameIn(link);
    if (!this.#source || this.#namesInICloud?.has(name) === false) return undefined;
    if (this.#last?.notePath !== notePath) {
      this.#last = { notePath, files: this.#source.listStoredFiles(notePath) };
    }
    const file = this.#last.files.find(({ entity_properties: known }) =>
      known?.asset_uri === undefined ? known?.filename === name : known.asset_uri === link,
    );
    if (file) this.#source.keepStoredFile(file, blockUid);
    return file;
  }
}

function nameIn(link: string): string {
  const path = link.replace(/#.*$/s, "");
  try {
    return posix.basename(decodeURIComponent(path));
  } catch {
    return posix.basename(path);
  }
}
