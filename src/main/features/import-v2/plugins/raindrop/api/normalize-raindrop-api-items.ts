import type { RaindropBookmark, RaindropHighlight } from "../blocks/raindrop-bookmark.ts";
import type { RaindropApiHighlight, RaindropApiItem, RaindropCollection } from "./raindrop-api-records.ts";

/** The service's collection of what is in none. */
const UNSORTED_ID = -1;

interface Surroundings {
  readonly collections: readonly RaindropCollection[];
  /** Those that were fetched by themselves. */
  readonly highlights?: readonly RaindropApiHighlight[];
}

export function normalizeRaindropApiItems(
  raindrops: readonly RaindropApiItem[],
  { collections, highlights = [] }: Surroundings,
): RaindropBookmark[] {
  const collectionsById = new Map(collections.map((collection) => [collection._id, collection]));
  const highlightsById = groupHighlightsByRaindrop(highlights);
  return raindrops.map((raindrop) => {
    const collectionId = raindrop.collection?.$id ?? raindrop.collectionId ?? undefined;
    const own = mergeHighlights(raindrop.highlights ?? [], highlightsById.get(raindrop._id) ?? []);
    return {
      ...describeRaindrop(raindrop),
      folderPath: collectionPath(collectionId, collectionsById),
      collectionId,
      highlights: own.length > 0 ? JSON.stringify(own) : "",
      ...(own.length > 0 && { highlightItems: own }),
    };
  });
}

function describeRaindrop(raindrop: RaindropApiItem) {
  const { _id, title, link, note, excerpt, tags, created, lastUpdate, cover, important } = raindrop;
  const { domain, type, cache, media, file } = raindrop;
  return {
    id: String(_id),
    title: title || link,
    url: link,
    note: note?.trim() ?? "",
    excerpt: excerpt?.trim() ?? "",
    tags: tags ?? [],
    created: created ?? "",
    lastUpdate: lastUpdate ?? undefined,
    cover: cover ?? "",
    favorite: Boolean(important),
    sourceMode: "api" as const,
    domain: domain ?? undefined,
    type: type ?? undefined,
    cache,
    media: media ?? undefined,
    ...(file && { file: { ...file } }),
  };
}

/** The titles from the topmost collection down to this one. */
export function collectionPath(
  collectionId: number | null | undefined,
  collections: ReadonlyMap<number, RaindropCollection>,
): string[] {
  if (collectionId === UNSORTED_ID) return ["Unsorted"];
  const path: string[] = [];
  const visited = new Set<number>();
  let id = collectionId;
  while (id && id > 0 && !visited.has(id)) {
    const collection = collections.get(id);
    if (!collection) break;
    visited.add(id);
    path.unshift(collection.title);
    id = collection.parent?.$id;
  }
  return path;
}

export const groupHighlightsByRaindrop = (highlights: readonly RaindropApiHighlight[]) =>
  Map.groupBy(highlights, ({ raindropRef }) => raindropRef);

/** Each once, in the words of the bookmark's own list. */
function mergeHighlights(
  own: readonly RaindropApiHighlight[],
  fetched: readonly RaindropApiHighlight[],
): RaindropHighlight[] {
  const byId = new Map([...fetched, ...own].map((highlight) => [String(highlight._id), highlight]));
  const ids = new Set([...own, ...fetched].map(({ _id }) => String(_id)));
  return [...ids].map((id) => toHighlight(id, byId.get(id)!));
}

const toHighlight = (
  id: string,
  { text, note, color, created, tags, link, title }: RaindropApiHighlight,
): RaindropHighlight => ({
  id,
  text: text ?? "",
  note: note ?? undefined,
  color: color ?? undefined,
  created: created ?? undefined,
  tags: tags ?? undefined,
  link: link ?? undefined,
  title: title ?? undefined,
});
