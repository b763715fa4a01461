import { posix } from "node:path";
import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import type { ComponentEntity } from "../../parsing/component-entity.ts";
import { mimeTypeOfExtension } from "../../shared/known-file-types.ts";
import { extractExtension } from "../../shared/vocabulary/extract-extension.ts";
import { inferMediaType } from "../../shared/vocabulary/infer-media-type.ts";
import { FolderIndex } from "../markdown/references/folder-index.ts";
import { toNoteEntity } from "../markdown/references/note-entity.ts";
import { listReferences, type Reference } from "../markdown/references/references-in.ts";
import { isMarkdownFile } from "../markdown/source/markdown-file-entry.ts";

export interface ImportedFiles {
  /** From the folder down. */
  readonly paths: readonly string[];
  /** What the block of a file is called. */
  readonly uidOf: (path: string) => string;
}

/** Learns what the notes in a folder refer to. All of it has blocks of its own, which point at where it lies. */
export class DocumentLinks {
  readonly #files: ImportedFiles;
  #index: FolderIndex | undefined;

  constructor(files: ImportedFiles) {
    this.#files = files;
  }

  /** Has the blocks of a note tell, beside their texts, what these refer to. */
  describe(blocks: readonly PluginBlockOutput[], notePath: string): readonly PluginBlockOutput[] {
    return blocks.map((block) => {
      const component_entities = Array.from(listReferences(block), (reference) =>
        this.#toEntity(reference, notePath),
      );
      return component_entities.length === 0
        ? block
        : { ...block, metadata: { ...block.metadata, component_entities } };
    });
  }

  /** Whether a note that has stayed as it was refers to something else by now: files come, go and are moved. */
  haveChanged(entities: readonly ComponentEntity[], notePath: string): boolean {
    return entities.some(({ entity_properties }) => {
      const { asset_uri: link, target_uid: uid } = entity_properties ?? {};
      if (link === undefined) return false;
      const path = this.#find(link, notePath);
      return uid !== (path === undefined ? undefined : this.#files.uidOf(path));
    });
  }

  #toEntity(reference: Reference, notePath: string): ComponentEntity {
    const path = this.#find(reference.link, notePath);
    // One that leads nowhere is kept, too: the next update finds out whether it still does.
    if (path === undefined) return toNoteEntity(reference, undefined);
    const uid = this.#files.uidOf(path);
    const isFile = reference.isEmbedded && !isMarkdownFile(path);
    return isFile ? toFileEntity(reference, path, uid) : toNoteEntity(reference, uid);
  }

  /** Most notes hold no links. */
  #find(link: string, notePath: string): string | undefined {
    // Each drive lists its files in an order of its own, and of two that a link may mean, the first one is found.
    this.#index ??= new FolderIndex(this.#files.paths.toSorted());
    return this.#index.find(link, notePath);
  }
}

function toFileEntity({ link, isByName }: Reference, path: string, uid: string): ComponentEntity {
  const filename = posix.basename(path);
  return {
    component_id: `file-${link}`,
    entity_type: inferMediaType(mimeTypeOfExtension(extractExtension(filename) ?? "") ?? ""),
    entity_subtype: "generic",
    entity_properties: { asset_uri: link, target_uid: uid, filename },
    relationship: "embedded",
    role: "media",
    // The window puts it in the place of its name, which markdown itself takes for text.
    ...(isByName ? { source: null, placement: null } : { source: "content", placement: "inline" }),
  };
}
