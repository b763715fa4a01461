import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import type { EarlierSource, StoredFileOfBlock } from "../../../shared/source-files/earlier-source.ts";
import { nameInLink } from "./find-noted-file.ts";
import type { Reference } from "./references-in.ts";

/** The pictures and other files that the vault has of a source's notes, for those that this import can't look at. */
export class EarlierFiles {
  readonly #source: EarlierSource | undefined;
  readonly #namesInICloud: ReadonlySet<string> | undefined;
  /** The blocks of a note come one after the other. */
  #last: { readonly notePath: string; readonly files: Set<StoredFileOfBlock> } | undefined;

  /** Without `namesInICloud`, only a piece of the source was chosen, and any file may lie beside that. */
  constructor(source: EarlierSource | undefined, namesInICloud?: ReadonlySet<string>) {
    this.#source = source;
    this.#namesInICloud = namesInICloud;
  }

  find({ link }: Reference, notePath: string, blockUid: string): ComponentEntity | undefined {
    const name = nameInLink(link);
    if (!this.#source || this.#namesInICloud?.has(name) === false) return undefined;
    if (this.#last?.notePath !== notePath) {
      this.#last = { notePath, files: new Set(this.#source.listStoredFiles(notePath)) };
    }
    const { files } = this.#last;
    const named = [...files].filter(({ file: { entity_properties: known } }) =>
      known?.asset_uri === undefined ? known?.filename === name : known.asset_uri === link,
    );
    const found = named.find((each) => each.blockUid === blockUid) ?? named[0];
    if (!found) return undefined;
    // Older imports didn't tell by which link a text names a file, and another one may have the same name.
    if (found.file.entity_properties?.asset_uri === undefined) files.delete(found);
    this.#source.keepStoredFile(found.file, blockUid);
    return found.file;
  }
}
