import {
  ANNOTATION_TYPES,
  vendorAnnotationType,
} from "../../../../features/import-v2/parsing/annotation-types.ts";
import { nameStoredFile, typeOfStoredFile } from "../../packaging/name-stored-file.ts";
import type { PieceContext } from "../../pieces/piece-context.ts";
import type { StoredFile } from "../../selection/stored-files.ts";
import { resolveExportProfiles } from "../../transform/export-profiles.ts";
import { createTransformContextFactory } from "../../transform/transform-context-factory.ts";
import { writeTarget } from "../../transform/write-target.ts";
import { LinkTargets } from "./link-targets.ts";

/** A stored file that a block names, as the documents of a format have it. */
export interface FileLink {
  /** Stands in every text that shows the file. */
  readonly place: string;
  write(): string;
}

/** By the ids of the blocks that name them. */
export type FileLinks = ReadonlyMap<number, readonly FileLink[]>;

const HAS_FILES = "SELECT 1 FROM stored_files LIMIT 1";
const FILES_OF_DOCUMENT = "SELECT * FROM stored_files WHERE root_id = ? ORDER BY block_id";
const MEDIA = vendorAnnotationType(ANNOTATION_TYPES.MEDIA);

/** What comes back gives the files of a document, if it has any. */
export function createFileLinker(context: PieceContext): (rootId: number) => FileLinks | undefined {
  const { services, targetFormat, input, tempDb } = context;
  const { transformRegistry: registry } = services;
  if (!registry || tempDb.execute(HAS_FILES).length === 0) return () => undefined;
  const targets = LinkTargets.of(tempDb);
  const { options, datastoreId } = input;
  const { profiles } = resolveExportProfiles(options.activeProfiles);
  const findTarget = targets.find.bind(targets);
  const parts = { targetFormat, options, config: {}, datastoreId, profiles, findTarget };
  const contextFactory = createTransformContextFactory(parts);
  const writeMedia = registry.transform.bind(registry);

  function toLink(file: StoredFile): FileLink | [] {
    const { block_id: _id, root_id } = file;
    const row = { _id, root_id, source_uid: "", tree_depth: 0, metadata: null };
    const block = contextFactory.createForBlock(row);
    const src = `res://${file.name}`;
    const target = block.findTarget({ link: src });
    if (target?.kind !== "file") return [];
    const attributes = { src, type: typeOfStoredFile(file), filename: nameStoredFile(file) };
    const annotation = { type: MEDIA, start: 0, end: 0, text: "", attributes };
    return {
      place: writeTarget(target, targetFormat),
      write: () => writeMedia(annotation, targetFormat, [""], block).output,
    };
  }

  return (rootId) => {
    const files = tempDb.execute<StoredFile>(FILES_OF_DOCUMENT, [rootId]);
    if (files.length === 0) return undefined;
    const byBlock = Map.groupBy(files, ({ block_id }) => block_id);
    return new Map(Array.from(byBlock, ([id, named]) => [id, named.flatMap(toLink)]));
  };
}
