/*
 * Asks a resolver for the local address of each stored folder cover and keeps the covers that get
 * one. The member is removed from a block when none is left, so a block never carries an empty
 * list.
 */
import type {
  CoverImage,
  StoredCoverImage,
  UiTreeBlock,
} from "../../../../../shared/data-grid/ui-tree-block.ts";

/** Tells where the window can load a stored picture, or nothing. */
export type ResolveLinkPreviewResourceUri = (sha256: string) => Promise<string | undefined>;

/** Replaces the stored covers by those that the window can load. */
export async function addressFolderCovers(
  blocks: readonly UiTreeBlock<StoredCoverImage>[],
  resolveUri: ResolveLinkPreviewResourceUri | undefined,
): Promise<UiTreeBlock[]> {
  return Promise.all(
    blocks.map(async ({ bookmarkFolderCoverImages: stored = [], ...block }) => {
      // Without a resolver no cover can be loaded, so all are dropped.
      const covers = resolveUri
        ? await Promise.all(stored.map((cover) => addressCover(cover, resolveUri)))
        : [];
      const loadable = covers.filter((cover) => cover !== undefined);
      return loadable.length > 0 ? { ...block, bookmarkFolderCoverImages: loadable } : block;
    }),
  );
}

async function addressCover(
  cover: StoredCoverImage,
  resolveUri: ResolveLinkPreviewResourceUri,
): Promise<CoverImage | undefined> {
  // A failed lookup counts as no address; otherwise one unreadable picture would reject the whole
  // list.
  const localUri = await resolveUri(cover.sha256).catch(() => undefined);
  return localUri === undefined ? undefined : { ...cover, localUri };
}
