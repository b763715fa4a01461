import type { BlockMetadata } from "../../../framework/block-metadata.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../../framework/source-time-or-epoch.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { StructuralShapes } from "../../../shared/vocabulary/shapes.ts";
import type { FileClassification } from "../classification/file-classification.ts";
import { extensionOf, nameOf } from "../walk/name-of.ts";
import type { WalkedEntry } from "../walk/walked-entry.ts";
import { buildFilesystemSourceUid, buildSystemUri } from "./filesystem-addresses.ts";

const { container, leaf } = StructuralShapes;

/** Points at a file where it lies, also at one that can't be read. */
export function buildFileBlock(
  entry: WalkedEntry,
  containerUid: string | null,
  classification?: FileClassification,
): PluginBlockOutput {
  const { kind, stat, absolutePath } = entry;
  if (kind !== "file" && kind !== "unreadable") {
    throw new Error(`buildFileBlock called with kind '${kind}'; expected 'file' or 'unreadable'`);
  }
  const isReadable = kind === "file";
  const filename = nameOf(entry);
  const extension = extensionOf(filename);
  const processedData = buildProcessedData(classification);
  const writtenText = classification?.writtenText;
  return buildNode(entry, containerUid, {
    entity: {
      type: EntityType.File,
      subtype: "filesystem",
      properties: {
        location: locate(absolutePath),
        filename,
        size_bytes: isReadable ? stat.size : null,
        mime_type: null,
        ...(extension && { extension }),
        hash: (isReadable && stat.hash) || null,
        ...(stat.mtime !== null && { modified_at: stat.mtime }),
        ...(stat.ctime !== null && { created_at: stat.ctime }),
        readable: isReadable,
      },
    },
    shape: leaf.file(),
    original: writtenText === undefined ? {} : { writtenText },
    ...(stat.isPackageBundle && { isPackageBundle: true }),
    ...(stat.fileTime && { fileTime: stat.fileTime }),
    ...(processedData && { processed_data: processedData }),
  });
}

export function buildFolderBlock(entry: WalkedEntry, containerUid: string | null): PluginBlockOutput {
  const { kind, depth } = entry;
  if (kind !== "folder") throw new Error(`buildFolderBlock called with kind '${kind}'; expected 'folder'`);
  return buildNode(entry, containerUid, {
    entity: {
      type: EntityType.Collection,
      subtype: "filesystem-folder",
      properties: { name: nameOf(entry) },
    },
    shape: container.folder(),
    original: {},
    ...(depth === 0 && { isRoot: true }),
  });
}

export function buildSymlinkBlock(entry: WalkedEntry, containerUid: string | null): PluginBlockOutput {
  const { kind, absolutePath, targetPath } = entry;
  if (kind !== "symlink") throw new Error(`buildSymlinkBlock called with kind '${kind}'; expected 'symlink'`);
  return buildNode(entry, containerUid, {
    entity: {
      type: EntityType.File,
      subtype: "symlink",
      properties: {
        location: locate(absolutePath),
        filename: nameOf(entry),
        size_bytes: null,
        mime_type: null,
        hash: null,
        ...(targetPath !== undefined && { target_path: targetPath }),
        readable: true,
      },
    },
    shape: leaf.symlink(),
    original: targetPath === undefined ? {} : { targetPath },
  });
}

function buildNode(
  entry: WalkedEntry,
  containerUid: string | null,
  metadata: BlockMetadata,
): PluginBlockOutput {
  return {
    source_uid: buildFilesystemSourceUid(entry.absolutePath),
    content: nameOf(entry),
    ctime: parseISOTime(entry.stat.ctime),
    mtime: parseISOTime(entry.stat.mtime),
    structure_type: "set",
    is_boundary: true,
    is_entry: entry.kind !== "folder",
    container: containerUid,
    sequence: -1,
    metadata: { ...metadata, propertyFlags: DEFAULT_PROPERTY_FLAGS },
  };
}

const locate = (absolutePath: string) => ({
  type: "local",
  uri: buildSystemUri(absolutePath),
  scheme: "system",
});

/** The epoch when there is no such time. */
export function parseISOTime(text: string | null | undefined): Date {
  return sourceTimeOrEpoch(text ? new Date(text) : null);
}

/** What the window and other importers need to know of the file. */
export function buildProcessedData(classification?: FileClassification): BlockMetadata["processed_data"] {
  if (!classification) return undefined;
  const { fileKind, previewRenderers, promoteTarget } = classification;
  return {
    fileKind,
    previewRenderers: [...previewRenderers],
    ...(promoteTarget && { promoteTarget: { ...promoteTarget } }),
  };
}
