/*
 * Turns the links in a note's blocks into entities in the blocks' metadata. Each link is looked up
 * in the folder index first; what that lacks is sought among the files of earlier imports. Notes
 * become plain references, while files go through one shared store that serves the whole import.
 * Links that lead nowhere are gathered across the calls of describe, so warnOfMissing has to come
 * after the last of them.
 */
import { basename, relative, sep } from "node:path";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { ResourceReference } from "../../../framework/resource-reference.ts";
import type { ComponentEntity } from "../../../parsing/component-entity.ts";
import { StoredPictures } from "../../../shared/documents/stored-pictures.ts";
import { extractExtension } from "../../../shared/vocabulary/extract-extension.ts";
import type { MarkdownFileEntry } from "../source/markdown-file-entry.ts";
import type { EarlierFiles } from "./earlier-files.ts";
import type { FolderIndex } from "./folder-index.ts";
import { toNoteEntity } from "./note-entity.ts";
import { listReferences, type Reference } from "./references-in.ts";

interface FileReference extends Reference {
  readonly path: string;
}

/**
 * What the index finds is used as a key of otherFiles, so both must spell their paths alike. A
 * target without an entry there is taken for a note.
 */
export interface NoteSurroundings {
  /** Of the notes and all that lies beside them. */
  readonly index: FolderIndex;
  /** Those beside the notes, by their paths from the folder down. */
  readonly otherFiles: ReadonlyMap<string, string>;
  readonly folder: string;
  readonly earlierFiles: EarlierFiles;
}

const MOST_NAMED = 5;

/** Learns what the notes of an import refer to. The files among it are stored, each once. */
export class NoteReferences {
  readonly #surroundings: NoteSurroundings;
  readonly #files = new StoredPictures();
  /**
   * Goes on counting after the set of named links is full.
   */
  #missingCount = 0;
  readonly #missing = new Set<string>();

  constructor(surroundings: NoteSurroundings) {
    this.#surroundings = surroundings;
  }

  /** For `getResources`. */
  get files(): ResourceReference[] {
    return this.#files.files;
  }

  get paths(): readonly string[] {
    return this.#files.paths;
  }

  /** Has the blocks of a note tell, beside their texts, what these refer to. */
  async describe(
    blocks: readonly PluginBlockOutput[],
    { relativePath }: Pick<MarkdownFileEntry, "relativePath">,
    context: PluginContext,
  ): Promise<PluginBlockOutput[]> {
    const { index, otherFiles, earlierFiles } = this.#surroundings;
    const described: PluginBlockOutput[] = [];
    for (const block of blocks) {
      const entities: ComponentEntity[] = [];
      const files: (FileReference | ComponentEntity)[] = [];
      for (const reference of listReferences(block)) {
        const target = index.find(reference.link, relativePath);
        const path = target === undefined ? undefined : otherFiles.get(target);
        // Asked only when the index finds nothing, so a file in the chosen folder comes before a
        // stored one. A hit also tells the source to keep that file for this block.
        const known =
          target === undefined ? earlierFiles.find(reference, relativePath, block.source_uid) : undefined;
        // A wiki link to an unwritten note still gets an entity, without a target. An ordinary
        // link that leads nowhere gets none.
        if (known) files.push(known);
        else if (path !== undefined) files.push({ ...reference, path });
        else if (target !== undefined || reference.isByName) entities.push(toNoteEntity(reference, target));
        if (target === undefined && !known) this.#noteMissing(reference);
      }
      if (files.length > 0) entities.push(...(await this.#store(files, block, relativePath, context)));
      described.push(entities.length > 0 ? withEntities(block, entities) : block);
    }
    return described;
  }

  warnOfMissing({ pushWarning }: Pick<PluginContext, "pushWarning">): void {
    if (this.#missingCount === 0) return;
    const links = [...this.#missing];
    const files = this.#missingCount === 1 ? "1 file" : `${this.#missingCount} files`;
    // With seven different missing pictures, the message says "7 files", names five and ends in
    // "and others".
    const named = links.join(", ") + (links.length < this.#missingCount ? " and others" : "");
    pushWarning({
      code: "MARKDOWN_FILES_MISSING",
      message: `${files} that notes show could not be found in what you chose: ${named}`,
      details: { links },
    });
  }

  /** Has them stored as the pictures that they mostly are, unless the vault has them already. */
  async #store(
    files: readonly (FileReference | ComponentEntity)[],
    block: PluginBlockOutput,
    title: string,
    context: PluginContext,
  ): Promise<ComponentEntity[]> {
    const folder = context.fsApi.toPhysicalPath(this.#surroundings.folder);
    // Each part of the path is encoded by itself, so the slashes stay. The same function later
    // finds the entity of a file again, so both uses must give the same text.
    const linkOf = ({ path }: FileReference) =>
      relative(folder, context.fsApi.toPhysicalPath(path)).split(sep).map(encodeURIComponent).join("/");
    const found = files.filter((file) => "path" in file);
    const content = found.map((file) => `![](<${linkOf(file)}>)`).join("\n");
    const place = { title, folder, sourceFolder: folder };
    // The block goes in with bare pictures for its text and empty metadata, so its own text and
    // facts play no part in what is stored.
    const [stored] = await this.#files.takeFrom([{ ...block, content, metadata: {} }], place, context);
    const entities = stored!.metadata?.component_entities ?? [];
    // Walks the files in the order of their links, with earlier ones as they are. A file that the
    // store gave no entity for drops out.
    const shown = files.flatMap((file) => {
      if (!("path" in file)) return file;
      const entity = entities.find(({ entity_properties }) => entity_properties?.asset_uri === linkOf(file));
      return entity ? toFileEntity(entity, file) : [];
    });
    // Ids from an earlier import and from this one were given independently and could clash, so a
    // mixed list is numbered anew: "picture-0", "picture-1" and so on.
    const isMixed = found.length > 0 && found.length < files.length;
    return isMixed ? shown.map((file, index) => ({ ...file, component_id: `picture-${index}` })) : shown;
  }

  /** Many notes name others that nobody has written yet. */
  #noteMissing({ link, isEmbedded }: Reference): void {
    // The extension is read without a query or heading, so "sea.png#top" counts as a file, while
    // an embedded note such as "![[Kyoto]]" is passed over.
    if (!isEmbedded || !extractExtension(link.replace(/[?#].*$/s, ""))) return;
    this.#missingCount += 1;
    if (this.#missing.size < MOST_NAMED) this.#missing.add(link);
  }
}

/**
 * Puts the link as the note has it in place of the one made up for storing, so that the entity can
 * be matched to the text. Being by name is tested first, so "![[sea.png]]" takes that way although
 * it is embedded.
 */
function toFileEntity(entity: ComponentEntity, { path, link, ...reference }: FileReference): ComponentEntity {
  const { asset_uri: _, ...file } = { ...entity.entity_properties!, filename: basename(path) };
  const shown = { ...entity, entity_properties: { ...file, asset_uri: link } };
  // The window puts it in the place of its name, which markdown itself takes for text.
  if (reference.isByName) return { ...shown, source: null, placement: null };
  if (reference.isEmbedded) return shown;
  // The text only names it, so it stands beside the text.
  const place = { relationship: "attachment", source: "metadata", placement: "appended", role: "attachment" };
  return { ...shown, ...place };
}

function withEntities(block: PluginBlockOutput, entities: readonly ComponentEntity[]): PluginBlockOutput {
  // The new list replaces one that the block may have, and its other metadata stays.
  return { ...block, metadata: { ...block.metadata, component_entities: entities } };
}
