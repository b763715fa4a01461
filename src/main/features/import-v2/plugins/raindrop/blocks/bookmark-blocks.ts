import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { EntityType } from "../../../shared/vocabulary/entity-type.ts";
import { DEFAULT_PROPERTY_FLAGS } from "../../../shared/vocabulary/property-flags.ts";
import { ListShapes } from "../../../shared/vocabulary/shapes.ts";
import { deriveUrlProperties } from "./derive-url-properties.ts";
import type { RaindropBookmark, RaindropHighlight } from "./raindrop-bookmark.ts";
import type { BlockDates } from "./raindrop-dates.ts";
import { bookmarkUidFor, raindropHighlightUid } from "./source-uids.ts";

interface Place extends BlockDates {
  readonly container: string;
  readonly sequence: number;
}

export function buildBookmarkBlock(bookmark: RaindropBookmark, place: Place): PluginBlockOutput {
  const { id, title, note, excerpt, url, tags, created, lastUpdate, cover, favorite } = bookmark;
  const { collectionId, type, rowNumber, sourceMode } = bookmark;
  const folder = bookmark.folderPath.join("/");
  return {
    source_uid: bookmarkUidFor(bookmark),
    content: title,
    ...place,
    structure_type: "sequence",
    is_boundary: true,
    is_entry: true,
    additional_dates: { saved_at: place.ctime, updated_at: place.mtime },
    metadata: {
      entity: {
        type: EntityType.Bookmark,
        subtype: "raindrop",
        properties: describeBookmark(bookmark, folder, place.ctime),
      },
      shape: ListShapes.item.bookmark(),
      propertyFlags: flagBookmark(bookmark),
      original: {
        id,
        title,
        note,
        excerpt,
        url,
        folder,
        tags,
        created,
        lastUpdate,
        cover,
        favorite,
        collectionId,
        type,
      },
      processed_data: {
        datasource: "raindrop",
        blockType: "bookmark",
        sourceMode,
        rowNumber,
        folderPath: folder,
        url: deriveUrlProperties(url),
      },
    },
  };
}

function describeBookmark(
  { url, title, excerpt, tags, favorite, cover, cache }: RaindropBookmark,
  folder: string,
  savedAt: Date,
) {
  return {
    url,
    title,
    domain: deriveUrlProperties(url).domain ?? "",
    ...(excerpt && { description: excerpt }),
    saved_at: savedAt.toISOString(),
    ...(folder && { folder }),
    ...(tags.length > 0 && { tags }),
    is_favorite: favorite,
    ...(cover && { favicon_url: cover }),
    has_archived_page: Boolean(cache),
  };
}

const flagBookmark = ({ cover, media = [], file }: RaindropBookmark) => ({
  ...DEFAULT_PROPERTY_FLAGS,
  hasLink: true,
  hasImage: cover !== "" || media.length > 0,
  hasDocument: file !== undefined,
  hasAttachments: file !== undefined,
});

interface TextChild extends Place, Pick<RaindropBookmark, "sourceMode"> {
  readonly uid: string;
  readonly text: string;
  readonly blockType: "excerpt" | "note" | "highlight-note";
}

/** What the page or the user says about a bookmark or a highlight. */
export function buildTextChildBlock({
  uid,
  text,
  blockType,
  sourceMode,
  ...place
}: TextChild): PluginBlockOutput {
  return {
    source_uid: uid,
    content: text,
    ...place,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: {
      entity: { type: EntityType.Note, subtype: "block", properties: { content: text } },
      shape: ListShapes.item.note(),
      propertyFlags: DEFAULT_PROPERTY_FLAGS,
      processed_data: { datasource: "raindrop", blockType, sourceMode },
    },
  };
}

export function buildHighlightBlock(
  highlight: RaindropHighlight,
  bookmark: RaindropBookmark,
  place: Place,
): PluginBlockOutput {
  const { id, color, created, link, title } = highlight;
  const text = highlight.text.trim();
  const note = highlight.note?.trim();
  const tags = highlight.tags?.length ? highlight.tags : bookmark.tags;
  const sourceUrl = link || bookmark.url;
  return {
    source_uid: raindropHighlightUid(place.container, id),
    content: text,
    ...place,
    structure_type: "sequence",
    is_boundary: false,
    is_entry: false,
    metadata: {
      entity: {
        type: EntityType.Highlight,
        subtype: "raindrop",
        properties: {
          text,
          source_title: title || bookmark.title,
          source_url: sourceUrl,
          highlighted_at: created || bookmark.created,
          ...(note && { note }),
          ...(color && { color }),
          ...(tags.length > 0 && { tags }),
        },
      },
      shape: note ? ListShapes.container.highlight() : ListShapes.item.highlight(),
      propertyFlags: { ...DEFAULT_PROPERTY_FLAGS, hasLink: sourceUrl !== "" },
      original: { ...highlight },
      processed_data: {
        datasource: "raindrop",
        blockType: "highlight",
        sourceMode: bookmark.sourceMode,
        color,
        tags,
      },
    },
  };
}
