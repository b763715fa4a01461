import { extname } from "node:path";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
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
const MEDIA = "-kestrune-media";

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

  function toLink({ block_id: _id, root_id, name, filename, mime_type }: StoredFile): FileLink | undefined {
    const block = contextFactory.createForBlock({
      _id,
      root_id,
      source_uid: "",
      tree_depth: 0,
      metadata: null,
    });
    const src = `res://${name}`;
    const target = block.findTarget({ link: src });
    if (target?.kind !== "file") return undefined;
    const type = mime_type ?? mimeTypeOfExtension(extname(name).slice(1)) ?? "application/octet-stream";
    const attributes = { src, type, filename: filename ?? "File" };
    const annotation = { type: MEDIA, start: 0, end: 0, text: "", attributes };
    return {
      place: writeTarget(target, targetFormat),
      write: () => writeMedia(annotation, targetFormat, [""], block).output,
    };
  }

  return (rootId) => {
    const files = tempDb.execute<StoredFile>(FILES_OF_DOCUMENT, [rootId]);
    if (files.length === 0) return undefined;
    const links = new Map<number, FileLink[]>();
    for (const file of files) {
      const link = toLink(file);
      if (!link) continue;
      const others = links.get(file.block_id);
      if (others) others.push(link);
      else links.set(file.block_id, [link]);
    }
    return links;
  };
}
