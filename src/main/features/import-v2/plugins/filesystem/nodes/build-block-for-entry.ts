import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { classifyFile } from "../classification/classify-file.ts";
import type { FileClassification } from "../classification/file-classification.ts";
import { nameOf } from "../walk/name-of.ts";
import type { WalkedEntry } from "../walk/walked-entry.ts";
import { buildFileBlock, buildFolderBlock, buildSymlinkBlock } from "./build-nodes.ts";

/** The block that stands for an entry, below that of its folder, whose name the map has by its relative path. */
export function buildBlockForEntry(
  entry: WalkedEntry,
  uidsByRelativePath: ReadonlyMap<string, string>,
  classification?: FileClassification,
): PluginBlockOutput {
  const parent = parentOf(entry.relativePath);
  const container = (parent !== null && uidsByRelativePath.get(parent)) || null;
  const { kind } = entry;
  switch (kind) {
    case "folder":
      return buildFolderBlock(entry, container);
    case "file":
      return buildFileBlock(entry, container, classification ?? classifyFile(nameOf(entry), entry.headBytes));
    case "unreadable":
      return buildFileBlock(entry, container, classification);
    case "symlink":
      return buildSymlinkBlock(entry, container);
    default:
      throw new Error(`buildBlockForEntry: unknown WalkedKind: ${kind satisfies never}`);
  }
}

/** For a document of which no text came out. */
export function withoutBlockifiedRenderer(block: PluginBlockOutput): PluginBlockOutput {
  const processedData = block.metadata?.processed_data;
  const renderers = processedData?.previewRenderers;
  if (!Array.isArray(renderers) || !renderers.includes("blockified")) return block;
  const previewRenderers = renderers.filter((renderer) => renderer !== "blockified");
  return {
    ...block,
    metadata: { ...block.metadata, processed_data: { ...processedData, previewRenderers } },
  };
}

/** Null for the root, and the root's own path for what lies in it. */
function parentOf(relativePath: string): string | null {
  if (relativePath === "") return null;
  const slash = relativePath.lastIndexOf("/");
  return slash < 0 ? "" : relativePath.slice(0, slash);
}
