import { messageOf } from "../../../../libs/message-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import { readArchiveFile } from "./archive-list.ts";
import { AccountSchema } from "./archive-records.ts";
import { readDataTypes } from "./read-data-types.ts";

/** Files of which only the number of entries is told. */
const COUNTED_FILES = {
  likesCount: "like.js",
  followersCount: "follower.js",
  followingCount: "following.js",
  blockedCount: "block.js",
  mutedCount: "mute.js",
  deletedTweetCount: "deleted-tweets.js",
  deletedTweetHeaderCount: "deleted-tweet-headers.js",
  communityTweetCount: "community-tweet.js",
  twitterCircleTweetCount: "twitter-circle-tweet.js",
  connectedApplicationCount: "connected-application.js",
  listsCreatedCount: "lists-created.js",
  listMembershipCount: "lists-member.js",
} as const;

type Counts = Record<keyof typeof COUNTED_FILES, number>;

interface Owner {
  readonly accountId?: string | undefined;
  readonly username?: string | undefined;
  readonly accountCreatedAt?: string | undefined;
}

interface FileCensus {
  readonly dataFileSizes: Record<string, number>;
  readonly totalDataFileCount: number;
  readonly totalDataFileSizeBytes: number;
  readonly emptyDataFileCount: number;
}

/** What an archive tells besides posts, messages and media. */
export interface XArchiveMetadata extends Owner, Readonly<Counts>, FileCensus {
  readonly sourceDirectory: string;
  readonly hasManifest: boolean;
  readonly manifestDataTypeCount: number;
}

/** Smaller files hold an empty list. */
const EMPTY_BELOW_BYTES = 100;

export async function collectArchiveMetadata(
  sourceDirectory: string,
  dataFolder: string,
  context: PluginContext,
): Promise<XArchiveMetadata> {
  const owner = await readOwner(dataFolder, context);
  const counts = {} as Counts;
  for (const [field, fileName] of Object.entries(COUNTED_FILES)) {
    counts[field as keyof Counts] = await countEntries(dataFolder, fileName, context);
  }
  return {
    ...owner,
    sourceDirectory,
    ...counts,
    ...(await readManifest(dataFolder, context)),
    ...(await takeCensus(dataFolder, context)),
  };
}

async function readOwner(dataFolder: string, context: PluginContext): Promise<Owner> {
  let owner: Owner = {};
  await forEachEntry(dataFolder, "account.js", context, (entry, index) => {
    const account = index === 0 && AccountSchema.safeParse(entry).data?.account;
    if (!account) return;
    const { accountId, username, createdAt } = account;
    owner = {
      accountId: accountId ?? undefined,
      username: username ?? undefined,
      accountCreatedAt: createdAt ?? undefined,
    };
  });
  return owner;
}

async function countEntries(dataFolder: string, fileName: string, context: PluginContext): Promise<number> {
  let count = 0;
  const isRead = await forEachEntry(dataFolder, fileName, context, () => {
    count += 1;
  });
  return isRead ? count : 0;
}

/** Tells whether the whole file could be read. */
async function forEachEntry(
  dataFolder: string,
  fileName: string,
  context: PluginContext,
  take: (entry: unknown, index: number) => void,
): Promise<boolean> {
  const { fsApi, logger, cancellationToken } = context;
  const path = fsApi.join(dataFolder, fileName);
  if (!(await fsApi.exists(path))) return true;
  try {
    let index = 0;
    for await (const entry of readArchiveFile(path, context)) {
      take(entry, index);
      index += 1;
    }
    return true;
  } catch (error) {
    cancellationToken.throwIfCancelled();
    logger.debug(`Could not parse archive file ${fileName}`, { error: messageOf(error) });
    return false;
  }
}

async function readManifest(dataFolder: string, context: PluginContext) {
  const dataTypes = await readDataTypes(dataFolder, context);
  return { hasManifest: dataTypes !== undefined, manifestDataTypeCount: Object.keys(dataTypes ?? {}).length };
}

async function takeCensus(dataFolder: string, { fsApi, logger }: PluginContext): Promise<FileCensus> {
  const sizes: [name: string, size: number][] = [];
  try {
    for (const name of await fsApi.readdir(dataFolder)) {
      if (!name.endsWith(".js")) continue;
      const stats = await fsApi.stat(fsApi.join(dataFolder, name)).catch(() => undefined);
      if (stats?.isFile()) sizes.push([name, stats.size]);
    }
  } catch (error) {
    logger.debug("Could not enumerate data/ directory", { error: messageOf(error) });
  }
  return {
    dataFileSizes: Object.fromEntries(sizes),
    totalDataFileCount: sizes.length,
    totalDataFileSizeBytes: sizes.reduce((sum, [, size]) => sum + size, 0),
    emptyDataFileCount: sizes.filter(([, size]) => size < EMPTY_BELOW_BYTES).length,
  };
}
