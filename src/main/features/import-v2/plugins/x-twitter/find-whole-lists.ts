import { posix } from "node:path";
import { isRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { SourcePart } from "../../framework/source-part.ts";
import { FEED_UID } from "./archive-blocks.ts";
import { numberOfPart, selectParts } from "./archive-list.ts";
import { DIRECT_CONVERSATIONS, GROUP_CONVERSATIONS } from "./conversation-list.ts";
import { readDataTypes } from "./read-data-types.ts";

/** By the blocks in which their items lie. */
const LISTS = [
  { fileName: "tweets.js", collectionUid: FEED_UID },
  DIRECT_CONVERSATIONS,
  GROUP_CONVERSATIONS,
] as const;

/**
 * An archive that lacks a list, or one of its files, can't tell what has gone from it. Nor can that of another account, or an
 * empty list, which may well be a failure.
 */
export async function findWholeLists(
  folder: string,
  accountId: string | undefined,
  context: PluginContext,
): Promise<SourcePart[]> {
  if (accountId !== undefined && hasPostsOfOthers(accountId, context)) return [];
  const names = await context.fsApi.readdir(context.fsApi.join(folder, "data"));
  const expected = listExpectedFiles(await readDataTypes(folder, context));
  const isWhole = (fileName: string): boolean => {
    const parts = selectParts(names, fileName);
    const hasGaps = parts.some((name, index) => numberOfPart(name, fileName) !== index);
    const isMissing = selectParts(expected, fileName).some((name) => !parts.includes(name));
    return parts.length > 0 && !hasGaps && !isMissing;
  };
  const hasItems = (uid: string) =>
    context.tempDb.get("SELECT 1 FROM new_state WHERE container = ? LIMIT 1", uid) !== undefined;
  return LISTS.filter(({ fileName, collectionUid }) => isWhole(fileName) && hasItems(collectionUid)).map(
    ({ collectionUid: uid }) => ({ uid }),
  );
}

/** Posts tell whose archive they came with. Where that was unknown, they have their own number there. */
const hasPostsOfOthers = (accountId: string, { knownBlocks }: PluginContext): boolean =>
  (knownBlocks?.childrenOf(FEED_UID) ?? []).some(({ uid }) => {
    const { author = uid } = knownBlocks!.metadataOf(uid)?.entity?.properties ?? {};
    return author !== uid && author !== accountId;
  });

/** As the manifest names them. */
const listExpectedFiles = (dataTypes: Awaited<ReturnType<typeof readDataTypes>> = {}): string[] =>
  Object.values(dataTypes)
    .flatMap((type) => (isRecord(type) && Array.isArray(type.files) ? type.files : []))
    .flatMap((file: unknown) =>
      isRecord(file) && typeof file.fileName === "string" ? posix.basename(file.fileName) : [],
    );
