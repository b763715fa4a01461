import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import type { EarlierSource, StoredFileOfBlock } from "../../../shared/source-files/earlier-source.ts";
import { nameInLink } from "./find-noted-file.ts";
import type { Reference } from "./references-in.ts";

/** The pictures and other files that the vault has of a source's notes, for those that this import can't look at. */
export class EarlierFiles {
  readonly #source: EarlierSource | undefined;
  readonly #namesInICloud: ReadonlySet<string> | undefined;
  /** The blocks of a note come one after the other. */
  #last: { readonly notePath: string; readonly files: readonly StoredFileOfBlock[] } | undefined;
  /** Older imports didn't tell by which link a text names a file, and another one may have the same name. */
  readonly #links = new WeakMap<StoredFileOfBlock, string>();

  /** Without `namesInICloud`, only a piece of the source was chosen, and any file may lie beside that. */
  constructor(source: EarlierSource | undefined, namesInICloud?: ReadonlySet<string>) {
    this.#source = source;
    this.#namesInICloud = namesInICloud;
  }

  find({ link }: Reference, notePath: string, blockUid: string): ComponentEntity | undefined {
    const name = nameInLink(link);
    if (!this.#source || this.#namesInICloud?.has(name) === false) return undefined;
    if (this.#last?.notePath !== notePath) {
      this.#last = { notePath, files: this.#source.listStoredFiles(notePath) };
    }
    const named = this.#last.files.filter((each) => {
      const { asset_uri, filename } = each.file.entity_properties ?? {};
      const known = asset_uri ?? this.#links.get(each);
      return known === undefined ? filename === name : known === link;
    });
    const found = named.find((each) => each.blockUid === blockUid) ?? named[0];
    if (!found) return undefined;
    this.#links.set(found, link);
    this.#source.keepStoredFile(found.file, blockUid);
    return found.file;
  }
}
