import { chunksOf } from "../../../../libs/chunks-of.ts";
import type { PluginContext } from "../../framework/plugin-context.ts";
import type { TempDbBlock } from "../../framework/temp-db-block.ts";
import { noteSameFile } from "../../pipeline/repairs/mark-repairs.ts";
import { LOCAL_AI_TEMPDB_BATCH_SIZE, toHashedTempDbBlock } from "./blocks/local-ai-blocks.ts";
import {
  blockifyLocalAiConversationTurn,
  buildLocalAiConversationRootBlock,
  conversationUidOf,
} from "./blocks/turn-blocks.ts";
import { LOCAL_AI_PARSER_VERSION, LOCAL_AI_PROJECTION_POLICY_VERSION } from "./local-ai-profile.ts";
import { type AppendBlocks, type LocalAiRun, pushLiveFileSkippedWarning } from "./local-ai-run.ts";
import { isExpectedLiveSourceFsError } from "./reading/live-source-errors.ts";
import { streamJsonlFile } from "./reading/stream-jsonl-file.ts";
import { type LocalAiRecognizedFile, readFileTimestampOrNull } from "./recognized-file.ts";
import { runLocalAiIncrementalScan } from "./sync/incremental-scan.ts";
import { renameKeptConversations } from "./sync/rename-kept-conversations.ts";
import type { LocalAiSyncSurface } from "./sync/sync-surface.ts";
import type { LocalAiConversation, LocalAiTurn } from "./turn-records.ts";

export const LOCAL_AI_SOURCE_TOMBSTONED_WARNING = "LOCAL_AI_SOURCE_TOMBSTONED";
export const LOCAL_AI_LINES_SKIPPED_WARNING = "LOCAL_AI_LINES_SKIPPED";

const NAMED_LOGS = 5;

type IsTaken = (uid: string) => boolean;

interface LogOptions {
  /** Otherwise a log that vanishes meanwhile gives what was read of it. */
  readonly failOnReadError?: boolean;
  /** Whether another log bears this name already. */
  readonly isTaken?: IsTaken;
  /** Something was said in the log the last time. */
  readonly hadTurns?: boolean;
}

class EmptiedLogError extends Error {
  readonly code = "LOG_EMPTIED";

  constructor(relativePath: string) {
    super(`Nothing is left of the conversation in ${relativePath}`);
  }
}

/** Makes conversations of the logs of an assistant. */
export class ConversationImport {
  readonly #run: LocalAiRun;
  readonly #malformedLogs: string[] = [];

  constructor(run: LocalAiRun) {
    this.#run = run;
  }

  /** Reads all logs or, where it is known what they held the last time, those that have changed since. */
  async transformConversations(
    files: readonly LocalAiRecognizedFile[],
    append: AppendBlocks,
    scanReliable: boolean,
  ): Promise<void> {
    const { localAiSync } = this.#run.context;
    if (localAiSync) await this.transformConversationsIncremental(files, localAiSync, scanReliable);
    else await this.#transformAll(files, append);
    this.#warnOfMalformedLines();
  }

  async transformConversationsIncremental(
    files: readonly LocalAiRecognizedFile[],
    sync: LocalAiSyncSurface,
    sourceReliable: boolean,
  ): Promise<void> {
    const { context, counters, profile, warnings, names } = this.#run;
    const byPath = new Map(files.map((file) => [file.relativePath, file]));
    if (sync.isUpdate) sync.restoreInventory();
    const renamedLate = renameKeptConversations(sync, names, (path) => byPath.has(path));
    for (const uid of renamedLate) noteSameFile(context.tempDb, uid);
    let handled = 0;
    const { skipped } = await runLocalAiIncrementalScan({
      ...sync,
      files: files.map(({ relativePath, sizeBytes, mtime, classification }) => ({
        normalizedRelativePath: relativePath,
        fileId: null,
        sizeBytes: sizeBytes ?? null,
        mtimeMs: mtime === null ? null : Date.parse(mtime),
        family: "conversations",
        artifactKind: classification.artifactKind,
      })),
      versions: {
        parserVersion: LOCAL_AI_PARSER_VERSION,
        projectionPolicyVersion: LOCAL_AI_PROJECTION_POLICY_VERSION,
      },
      sourceReliable,
      cancellation: context.cancellationToken,
      emit: (rows) => emitTempBlocks(rows, context),
      onSameFile: (uids) => {
        for (const uid of uids) noteSameFile(context.tempDb, uid);
      },
      onFileHandled: () => reportProgress(context, ++handled, files.length),
      parseFile: async ({ normalizedRelativePath }, collect, isTaken) => {
        const file = byPath.get(normalizedRelativePath);
        if (!file) return [];
        const append: AppendBlocks = async (blocks) => collect(blocks.map(toHashedTempDbBlock));
        const hadTurns = sync.skeleton.countForFile(sync.datastoreGuid, normalizedRelativePath) > 1;
        const options = { failOnReadError: true, isTaken, hadTurns };
        return [await this.transformConversationFile(file, append, options)];
      },
      onFileFailed: ({ normalizedRelativePath }, error) =>
        pushLiveFileSkippedWarning(this.#run, normalizedRelativePath, error),
      tombstone: {
        pluginId: profile.pluginId,
        onTombstone(path) {
          context.pushWarning({
            code: LOCAL_AI_SOURCE_TOMBSTONED_WARNING,
            message: `Source conversation removed from disk; archived under "Removed": ${path}`,
            details: { path },
          });
          warnings.recordPath("out-of-root", path);
        },
      },
    });
    counters.conversationCount += skipped;
  }

  /** Answers the name of the conversation's first block. */
  async transformConversationFile(
    file: LocalAiRecognizedFile,
    append: AppendBlocks,
    { failOnReadError = false, isTaken = () => false, hadTurns = false }: LogOptions = {},
  ): Promise<string> {
    const { context, counters, profile, format, names } = this.#run;
    const { relativePath, absolutePath, sizeBytes = 0 } = file;
    const accumulator = format.createAccumulator(relativePath, readFileTimestampOrNull(file));
    const describe = (): LocalAiConversation => {
      const conversation = accumulator.finish();
      return { ...conversation, isCopy: isTaken(conversationUidOf(profile, conversation)) };
    };
    let snapshot: LocalAiConversation | undefined;
    let position = 0;
    const queued: (readonly [turn: LocalAiTurn, position: number])[] = [];
    let hasMalformedLine = false;
    try {
      for await (const item of streamJsonlFile(context.fsApi, absolutePath, { sourcePath: relativePath })) {
        context.cancellationToken.throwIfCancelled();
        if ("code" in item) {
          counters.malformedJsonlLines += 1;
          if (!hasMalformedLine) this.#noteMalformedLog(relativePath);
          hasMalformedLine = true;
        }
        const turn = "code" in item ? undefined : accumulator.visit(item);
        if (!turn) continue;
        // Later records may name another id, but the turns keep theirs.
        snapshot ??= describe();
        if (turn.isQueued) {
          queued.push([turn, position]);
          position += 1;
          continue;
        }
        const { blocks } = await blockifyLocalAiConversationTurn(profile, snapshot, turn, position);
        if (blocks.length === 0) continue;
        await append(blocks);
        position += 1;
      }
    } catch (error) {
      if (failOnReadError || !isExpectedLiveSourceFsError(error)) throw error;
      pushLiveFileSkippedWarning(this.#run, relativePath, error);
    }
    for (const [turn, place] of queued) {
      const left = accumulator.takeQueued(turn);
      if (left) await append((await blockifyLocalAiConversationTurn(profile, snapshot!, left, place)).blocks);
    }
    // After a crash of the machine, a log can be empty that was not. The conversation must not go with it.
    if (hadTurns && position === 0) throw new EmptiedLogError(relativePath);
    counters.diagnostics.append(accumulator.diagnostics);
    counters.conversationCount += 1;
    counters.streamedConversationFiles += 1;
    counters.streamedConversationBytes += sizeBytes;

    const { sourceConversationId, isCopy = false } = snapshot ?? describe();
    const conversation = accumulator.finish();
    const title = names.get(sourceConversationId) ?? conversation.title;
    const header = { ...conversation, title, sourceConversationId, isCopy };
    const root = buildLocalAiConversationRootBlock(profile, header, conversationRootSequence(header));
    await append([root]);
    return root.source_uid;
  }

  async #transformAll(files: readonly LocalAiRecognizedFile[], append: AppendBlocks): Promise<void> {
    const { context } = this.#run;
    const taken = new Set<string>();
    for (const [index, file] of files.entries()) {
      context.cancellationToken.throwIfCancelled();
      taken.add(await this.transformConversationFile(file, append, { isTaken: (uid) => taken.has(uid) }));
      reportProgress(context, index + 1, files.length);
    }
  }

  #noteMalformedLog(relativePath: string): void {
    this.#run.warnings.recordPath("malformed-file", relativePath);
    this.#malformedLogs.push(relativePath);
  }

  #warnOfMalformedLines(): void {
    const { context, counters } = this.#run;
    const { malformedJsonlLines: lines } = counters;
    const logs = this.#malformedLogs;
    if (logs.length === 0) return;
    const named = logs.slice(0, NAMED_LOGS).join(", ");
    const others = logs.length > NAMED_LOGS ? ` and ${logs.length - NAMED_LOGS} more` : "";
    const left =
      lines === 1 ? "1 line that is damaged or unfinished was" : `${lines} damaged or unfinished lines were`;
    context.pushWarning({
      code: LOCAL_AI_LINES_SKIPPED_WARNING,
      message: `${left} left out of the conversation logs ${named}${others}`,
      details: { lines, files: logs.length },
    });
  }
}

async function emitTempBlocks(
  rows: readonly TempDbBlock[],
  { tempDb, cancellationToken }: PluginContext,
): Promise<void> {
  for (const slice of chunksOf(rows, LOCAL_AI_TEMPDB_BATCH_SIZE)) {
    cancellationToken.throwIfCancelled();
    await tempDb.insertNewStateBlocksBatch(slice);
  }
}

/** The transformation is the stretch from 70 to 90 percent of an importer's work. */
function reportProgress({ emitProgress }: PluginContext, done: number, total: number): void {
  emitProgress(70 + (20 * done) / total, `Read ${done} of ${total} conversations`);
}

/** Conversations stand in the order in which they began. */
function conversationRootSequence({ createdAt }: LocalAiConversation): number {
  return Math.max(0, Math.floor(createdAt.getTime() / 1000));
}
