import { AuthenticationError } from "../../../core/errors/authentication-error.ts";
import { isHttpError } from "../../../core/errors/http-error.ts";
import {
  type RateLimitConfig,
  RateLimiterService,
} from "../../../core/errors/rate-limit/rate-limiter-service.ts";
import { RateLimitError } from "../../../core/errors/rate-limit-error.ts";
import { defaultShouldRetry, RetryHandler } from "../../../core/errors/retry-handler.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { chunksOf } from "../../../libs/chunks-of.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { wait } from "../../../libs/wait.ts";
import type { EmbedRecordsTask, EmbedTaskResult } from "../embed-task.ts";
import { createEmbeddingProvider } from "../providers/create-embedding-provider.ts";
import type { EmbeddingProvider } from "../providers/embedding-provider.ts";
import { l2Normalize } from "../providers/l2-normalize.ts";
import { classifyEmbedWorkerError } from "./classify-embed-worker-error.ts";
import { countRecords, findUnembedded, type UnembeddedText } from "./find-unembedded.ts";
import type { VectorDestination } from "./vector-destination.ts";

const DEFAULT_BATCH_SIZE = 250;
const UNREACHABLE_PAUSE_MS = 60_000;

const TOKEN_BUCKET = { strategy: "token_bucket", windowMs: 60_000, respectRetryAfter: true } as const;
const RATE_LIMITS = new Map<string, RateLimitConfig>([
  ["gemini", { ...TOKEN_BUCKET, maxRequests: 10, burstSize: 3 }],
  ["openai", { ...TOKEN_BUCKET, maxRequests: 2500, burstSize: 100 }],
]);

/** Between tasks the thread sleeps, and doesn't notice that a connection has ended. */
const ONE_REQUEST_PER_CONNECTION = { connection: "close" };

const RETRIES = {
  maxRetries: 3,
  strategy: "exponential",
  baseDelayMs: 1000,
  maxDelayMs: 30_000,
  jitter: 0.25,
} as const;

/**
 * The pace at which each key may go on, while it works. They outlive a task, which is often a single batch: its
 * successor needs no new trial of the key, and finds the bucket as full as it was left.
 */
const workingKeys = new Map<string, RateLimiterService>();

/**
 * Embeds records with a service on the internet and writes them. Answers how many were written, and how many not. Fails with
 * Google's own answer where it takes no more texts for now; what was embedded is written by then.
 */
export async function embedCloudRecords(
  task: EmbedRecordsTask,
  destination: VectorDestination,
  logger: NamedLogger,
  abortSignal: AbortSignal,
): Promise<Pick<EmbedTaskResult, "embedded" | "failed" | "sent" | "unsent">> {
  const { provider: name, apiKey, model, dimensions, modelKey, vectorStore, textLimit } = task;
  if (!RATE_LIMITS.has(name)) {
    throw new Error(`embedWorker only handles cloud providers; received provider='${name}' — routing bug`);
  }
  const unembedded = await findUnembedded(task.records, destination, modelKey);
  const texts = unembedded.slice(0, textLimit);
  const totals = { embedded: 0, failed: 0, sent: texts.length, unsent: unembedded.length - texts.length };
  if (texts.length === 0) return totals;
  const provider = createEmbeddingProvider(name, {
    apiKey,
    model,
    dimensions,
    logger,
    abortSignal,
    headers: ONE_REQUEST_PER_CONNECTION,
  });
  const retries = new RetryHandler(RETRIES, logger);
  const keyId = [name, model, apiKey].join(" ");
  const isPaced = textLimit !== undefined;
  const limiter = isPaced ? undefined : (workingKeys.get(keyId) ?? (await tryKey(provider, logger)));
  if (limiter) workingKeys.set(keyId, limiter);
  const shouldRetry = (error: unknown) =>
    !isPaced && !isTextRefusal(error, provider) && defaultShouldRetry(error);

  const { maxTextsPerRequest = Number.POSITIVE_INFINITY } = provider;
  const batches = [...chunksOf(texts, Math.min(task.batchSize || DEFAULT_BATCH_SIZE, maxTextsPerRequest))];
  const totalBatches = batches.length;
  for (const [index, batch] of batches.entries()) {
    const batchNum = index + 1;
    try {
      if (limiter) await takeTurn(limiter, name, abortSignal);
      const context = { operation: "embedBatch", serviceId: name, metadata: { batchNum, totalBatches } };
      const vectors = await retries.executeWithContext(() => embed(provider, batch), context, {
        signal: abortSignal,
        shouldRetry,
      });
      const embedded = batch.flatMap(({ records }, position) =>
        records.map((record) => ({ ...record, embedding: vectors[position]! })),
      );
      abortSignal.throwIfAborted();
      const { upsertedCount, failedCount } = await destination.write(embedded, modelKey);
      totals.embedded += upsertedCount;
      totals.failed += failedCount;
      logger.info(`Batch ${batchNum}/${totalBatches} complete`, {
        batchEmbedded: upsertedCount,
        batchFailed: failedCount,
        totalEmbedded: totals.embedded,
        vectorStoreProvider: vectorStore?.provider ?? "sqlite-vec",
        vectorCollection: vectorStore?.collectionName,
      });
    } catch (error) {
      abortSignal.throwIfAborted();
      workingKeys.delete(keyId);
      const isTooLarge = isHttpError(error) && error.isTooLarge;
      if (isTooLarge || isTextRefusal(error, provider)) throw error;
      // Nobody has found out before whether the service is there at all.
      if (isPaced) await tryKey(provider, logger);
      totals.failed += countRecords(batch);
      if (isHttpError(error) && error.isRateLimited) limiter?.recordRateLimitHit(name, error.retryAfterMs);
      logger.error(`Batch ${batchNum}/${totalBatches} failed`, {
        error: messageOf(error),
        batchSize: batch.length,
      });
      if (batchNum === totalBatches) throw classifyEmbedWorkerError(error, name);
    }
  }
  return totals;
}

/** A service that can't be reached, or has no time, says nothing about the key: the task may come back later. */
async function tryKey(provider: EmbeddingProvider, logger: NamedLogger): Promise<RateLimiterService> {
  const { ok, error, isInconclusive, refusal } = await provider.validateApiKey();
  if (isTextRefusal(refusal, provider)) throw refusal;
  if (!ok) {
    const message = `Embedding API key validation failed: ${error}`;
    if (isInconclusive) throw new RateLimitError(message, UNREACHABLE_PAUSE_MS, provider.name);
    throw new AuthenticationError(message, "invalid");
  }
  const limiter = new RateLimiterService(logger);
  limiter.configure(provider.name, RATE_LIMITS.get(provider.name)!);
  return limiter;
}

/** Google counts texts. Only who knows of all that are sent with the key can tell when it takes more. */
function isTextRefusal(error: unknown, { name }: EmbeddingProvider): boolean {
  return name === "gemini" && isHttpError(error) && error.isRateLimited;
}

async function takeTurn(limiter: RateLimiterService, name: string, abortSignal: AbortSignal): Promise<void> {
  while (!limiter.tryAcquire(name)) await wait(Math.ceil(limiter.getWaitTime(name)), abortSignal);
}

async function embed(provider: EmbeddingProvider, batch: readonly UnembeddedText[]): Promise<number[][]> {
  const texts = batch.map(({ text }) => text);
  const vectors = await provider.embedBatch(texts, "document");
  // Paired by position, texts would get the vectors of others.
  if (vectors.length !== texts.length) {
    throw new Error(`The embedding service answered ${vectors.length} vectors for ${texts.length} texts`);
  }
  return provider.requiresNormalization ? vectors.map(l2Normalize) : vectors;
}
