import type { PluginBlockOutput } from "../../framework/plugin-block-output.ts";
import { sourceTimeOrEpoch } from "../../framework/source-time-or-epoch.ts";
import { EntityType } from "../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../shared/vocabulary/property-flags.ts";
import { ListShapes, StructuralShapes } from "../../shared/vocabulary/shapes.ts";
import type {
  BookmarkFileName,
  ChromiumBookmark,
  ChromiumFileEvidence,
  ChromiumFolder,
  ChromiumRawEvidence,
  ChromiumRootNode,
} from "./chromium-bookmark-tree.ts";
import type { ChromiumProfileMetadata } from "./chromium-profile.ts";
import { deriveUrlProperties } from "./derive-url-properties.ts";
import type { LoadedBookmarks, LoadedFile } from "./loaded-bookmarks.ts";
import { buildSourceScopeUid } from "./source-uids.ts";

export interface ChromiumBlockContext extends Omit<ChromiumProfileMetadata, "discoveryId" | "browserFamily"> {
  readonly sourceFile: BookmarkFileName;
  readonly fileEvidence: ChromiumFileEvidence;
}

type DatedNode = Pick<ChromiumRootNode, "dateAdded" | "dateModified"> &
  Partial<Pick<ChromiumBookmark, "dateLastUsed">>;

interface ChosenTime {
  readonly time: Date;
  /** Why it is none of the browser's. */
  readonly fallbackReason?: string;
}

const CONTAINER_PROPERTY_FLAGS = DEFAULT_PROPERTY_FLAGS;
const BOOKMARK_PROPERTY_FLAGS = { ...DEFAULT_PROPERTY_FLAGS, hasLink: true };

export function buildBlockContext(
  { profile }: Pick<LoadedBookmarks, "profile">,
  { parsed: { sourceFile, evidence: fileEvidence } }: Pick<LoadedFile, "parsed">,
): ChromiumBlockContext {
  const { discoveryId: _, browserFamily: __, ...known } = profile;
  return { ...known, sourceFile, fileEvidence };
}

export function buildSourceScopeBlock(
  sourceFile: BookmarkFileName,
  context: ChromiumBlockContext,
  index: number,
): PluginBlockOutput {
  const epoch = sourceTimeOrEpoch(undefined);
  return {
    source_uid: buildSourceScopeUid(sourceFile),
    content: sourceFile,
    ctime: epoch,
    mtime: epoch,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: false,
    container: null,
    sequence: index,
    metadata: {
      ...describeCollection(sourceFile),
      original: fileOriginalEvidence(context.fileEvidence),
      processed_data: profileProcessedData(context, {
        block_type: "source-scope",
        source_scope: sourceFile,
        file_status: "parsed",
      }),
    },
  };
}

export function buildChromiumRootBlock(
  root: ChromiumRootNode,
  context: ChromiumBlockContext,
): PluginBlockOutput {
  const { sourceUid, title, position: sequence, rootName, uidStrategy, raw, sourceFile } = root;
  return {
    source_uid: sourceUid,
    content: title,
    ...chooseFolderTimes(root),
    structure_type: "sequence",
    is_boundary: true,
    is_entry: false,
    sequence,
    container: buildSourceScopeUid(sourceFile),
    metadata: {
      ...describeCollection(title),
      original: rootOriginalEvidence(raw, context.fileEvidence),
      processed_data: profileProcessedData(context, {
        block_type: "chromium-root",
        root: rootName,
        root_name: rootName,
        source_tree_depth: 0,
        sequence,
        uid_strategy: uidStrategy,
        ...nodeTimestampProcessedData(root),
      }),
    },
  };
}

export function buildChromiumFolderBlock(
  folder: ChromiumFolder,
  context: ChromiumBlockContext,
  container: string,
): PluginBlockOutput {
  const { sourceUid, title, position: sequence, folderPath, parentPath } = folder;
  const name = title || "Untitled folder";
  return {
    source_uid: sourceUid,
    content: name,
    ...chooseFolderTimes(folder),
    structure_type: "sequence",
    is_boundary: true,
    is_entry: false,
    container,
    sequence,
    metadata: {
      ...describeCollection(name),
      original: nodeOriginalEvidence(folder.raw),
      processed_data: profileProcessedData(context, {
        block_type: "chromium-folder",
        folder_path: folderPathString([...folderPath, title]),
        parent_folder_path: folderPathString(parentPath),
        ...nodeProcessedData(folder),
      }),
    },
  };
}

export function buildChromiumBookmarkBlock(
  bookmark: ChromiumBookmark,
  context: ChromiumBlockContext,
  container: string,
): PluginBlockOutput {
  const { sourceUid, title, url, position: sequence, dateAdded, dateLastUsed } = bookmark;
  const { time } = chooseBlockCtime(bookmark);
  const folder = folderPathString(bookmark.folderPath);
  const urlProperties = deriveUrlProperties(url);
  return {
    source_uid: sourceUid,
    content: title,
    ctime: time,
    mtime: time,
    structure_type: "set",
    is_boundary: true,
    is_entry: true,
    container,
    sequence,
    additional_dates: {
      ...(dateAdded && { saved_at: dateAdded }),
      ...(dateLastUsed && { last_visited: dateLastUsed }),
    },
    metadata: {
      entity: {
        type: EntityType.Bookmark,
        subtype: "chromium",
        properties: {
          url,
          title,
          domain: urlProperties.domain ?? "",
          ...(dateAdded && { saved_at: dateAdded.toISOString() }),
          ...(dateLastUsed && { last_visited: dateLastUsed.toISOString() }),
          ...(folder && { folder }),
        },
      },
      shape: ListShapes.item.bookmark(),
      propertyFlags: BOOKMARK_PROPERTY_FLAGS,
      original: nodeOriginalEvidence(bookmark.raw),
      processed_data: profileProcessedData(context, {
        block_type: "chromium-bookmark",
        folder_path: folder,
        url: urlProperties,
        ...nodeProcessedData(bookmark),
      }),
    },
  };
}

const describeCollection = (name: string) => ({
  entity: { type: EntityType.Collection, subtype: "bookmark-collection", properties: { name } },
  shape: StructuralShapes.container.folder(),
  propertyFlags: CONTAINER_PROPERTY_FLAGS,
});

function profileProcessedData(
  context: ChromiumBlockContext,
  fields: Readonly<Record<string, unknown>>,
): Readonly<Record<string, unknown>> {
  return {
    datasource: "chromium-bookmarks",
    browser_id: context.browserId,
    browser_label: context.browserLabel,
    browser_family: "chromium",
    browser_channel: context.channel,
    profile_name: context.profileName,
    profile_label: context.profileLabel,
    profile_path: context.profilePath,
    user_data_path: context.userDataPath,
    source_file: context.sourceFile,
    ...fields,
  };
}

const nodeProcessedData = (node: ChromiumFolder | ChromiumBookmark) => ({
  root: node.rootName,
  source_tree_depth: node.depth,
  sequence: node.position,
  native_id: node.id,
  native_guid: node.guid,
  uid_strategy: node.uidStrategy,
  diagnostics: node.diagnostics,
  ...nodeTimestampProcessedData(node),
});

function nodeTimestampProcessedData(node: DatedNode) {
  const { dateAdded, dateModified, dateLastUsed } = node;
  const fallbackReason = chooseBlockCtime(node).fallbackReason ?? chooseBlockMtime(node).fallbackReason;
  return {
    ...(dateAdded && { date_added_utc: dateAdded.toISOString() }),
    ...(dateModified && { date_modified_utc: dateModified.toISOString() }),
    ...(dateLastUsed && { date_last_used_utc: dateLastUsed.toISOString() }),
    ...(fallbackReason && { timestamp_fallback_reason: fallbackReason }),
  };
}

const chooseFolderTimes = (node: DatedNode) => ({
  ctime: chooseBlockCtime(node).time,
  mtime: chooseBlockMtime(node).time,
});

const chooseBlockCtime = ({ dateAdded }: DatedNode): ChosenTime => ({
  time: sourceTimeOrEpoch(dateAdded),
  ...(!dateAdded && { fallbackReason: "missing-date-added" }),
});

const chooseBlockMtime = ({ dateAdded, dateModified }: DatedNode): ChosenTime => ({
  time: sourceTimeOrEpoch(dateModified ?? dateAdded),
  ...(!dateModified && !dateAdded && { fallbackReason: "missing-date-modified" }),
});

const folderPathString = (titles: readonly string[]): string => titles.join("/");

/** Without the checksums: they change with each bookmark, and would change the file's own blocks. */
const fileOriginalEvidence = ({ sourceFile, version }: ChromiumFileEvidence) => ({ sourceFile, version });

const rootOriginalEvidence = (raw: ChromiumRawEvidence, evidence: ChromiumFileEvidence) => ({
  ...raw,
  file: fileOriginalEvidence(evidence),
});

const nodeOriginalEvidence = (raw: ChromiumRawEvidence) => ({ ...raw });
