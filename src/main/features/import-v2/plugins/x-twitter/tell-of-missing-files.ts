/*
 * Compares the files that the manifest lists with those in the data folder, and warns once for
 * each file of posts or messages that isn't there. The names go from `readDataTypes` through
 * `listExpectedFiles`, and `selectParts` then picks those that belong to each list. Without a
 * usable manifest nothing is expected, so nothing is reported.
 */
import { posix } from "node:path";
import { isRecord } from "../../../../../../shared/values.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { FEED_UID } from "./archive-blocks.ts";
import { selectParts } from "./archive-list.ts";
import { DIRECT_CONVERSATIONS, GROUP_CONVERSATIONS } from "./conversation-list.ts";
import { readDataTypes } from "./read-data-types.ts";
import { POST_FILES } from "./tweet-list.ts";

/** By the blocks in which their items lie. */
const LISTS = [
  { fileNames: POST_FILES, collectionUid: FEED_UID },
  DIRECT_CONVERSATIONS,
  GROUP_CONVERSATIONS,
] as const;

/** Names the files of posts and messages that an archive lacks by its own manifest. */
export async function tellOfMissingFiles(dataFolder: string, context: PluginContext): Promise<void> {
  const { fsApi, pushWarning, reportUnread } = context;
  const found = await fsApi.readdir(dataFolder);
  const expected = listExpectedFiles(await readDataTypes(dataFolder, context));
  for (const { fileNames, collectionUid: uid } of LISTS) {
    // Names must match exactly, upper and lower case included.
    for (const name of selectParts(expected, fileNames).filter((each) => !found.includes(each))) {
      const message = `The archive lacks “${name}”.`;
      pushWarning({ code: "X_FILE_MISSING", message, leftOut: { files: 1 } });
      reportUnread({ uid });
    }
  }
}

/**
 * The default stands in for an absent manifest. Entries of another shape are passed over. Only the
 * last part of a path is kept, "tweets.js" of "data/tweets.js", because the folder listing holds
 * bare names.
 */
const listExpectedFiles = (dataTypes: Awaited<ReturnType<typeof readDataTypes>> = {}): string[] =>
  Object.values(dataTypes)
    .flatMap((type) => (isRecord(type) && Array.isArray(type.files) ? type.files : []))
    .flatMap((file: unknown) =>
      isRecord(file) && typeof file.fileName === "string" ? posix.basename(file.fileName) : [],
    );
