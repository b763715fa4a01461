/*
 * Hands rewind work to worker threads and keeps a line open to each run that may need one. Such a
 * run gets its own message channel: one end is transferred to the thread, the other stays here to
 * receive writing notices and requests to clear vectors, and to send back answers or a
 * cancellation. The open ends are kept in a set, so that closing can reach all runs at once.
 * Probing needs no such line and goes straight to the thread.
 */
import { MessageChannel, type MessagePort } from "node:worker_threads";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { VaultWorker } from "../../../database/worker/vault-worker.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { DatastoreServices } from "../datastore-services.ts";
import type { PackageWorker } from "../packages/package-worker.ts";
import type { RewindPreview } from "../review/review-records.ts";
import { clearRewindRemovedVectors, type RewindVectorClearInfra } from "./clear-removed-vectors.ts";
import type { RewindReconcileOutcome } from "./reconcile-rewinds.ts";
import type { RewindOutcome } from "./rewind-outcome.ts";
import type {
  DatastoreLocation,
  PreviewTask,
  ProbeTask,
  RewindPortAnswer,
  RewindPortMessage,
  RewindTask,
  VectorClearRequest,
} from "./rewind-task.ts";

interface Follower {
  readonly signal?: AbortSignal | undefined;
  /** Called when nobody else can write to the vault, and when they can again. */
  readonly onWriting?: (isWriting: boolean) => void;
}

/** Has threads take datastores back, and clears the vectors for them. */
export class RewindThreads {
  readonly #services: DatastoreServices;
  readonly #threads: PackageWorker;
  /**
   * Our ends of the channels of runs that haven't ended yet.
   */
  readonly #ports = new Set<MessagePort>();
  /**
   * Isn't reset: once closing has begun, each new run is told to cancel as it starts.
   */
  #isClosing = false;

  constructor(services: DatastoreServices, threads: PackageWorker) {
    this.#services = services;
    this.#threads = threads;
  }

  /** Tells the datastore's newest event, unless the wish can't be fulfilled. */
  probe(task: ProbeTask): Promise<number> {
    return this.#threads.run("probeRewind", task);
  }

  /** The caller holds the vault's write gate, as for `reconcile`. */
  rewind(task: RewindTask, follower: Follower): Promise<RewindOutcome> {
    // The port stands in the task and in the transfer list, because a `MessagePort` can't be
    // copied, only moved. After that this side can't use it.
    return this.#withPort(
      (port) => this.#threads.run("rewindDatastore", { ...task, port }, [port]),
      follower,
    );
  }

  preview(task: PreviewTask, signal?: AbortSignal): Promise<RewindPreview> {
    return this.#withPort((port) => this.#threads.run("previewRewind", { ...task, port }, [port]), {
      signal,
    });
  }

  reconcile(task: DatastoreLocation): Promise<RewindReconcileOutcome[]> {
    return this.#withPort((port) => this.#threads.run("reconcileRewinds", { ...task, port }, [port]));
  }

  /** Rewinds that have not yet changed anything end, also those that still wait for their turn. */
  cancelAll(): void {
    // Set before the loop, so that runs started later, whose ports the loop can't see, are
    // cancelled too.
    this.#isClosing = true;
    for (const port of this.#ports) answer(port, "cancel");
  }

  /**
   * Built anew for each request, so that it uses the worker pool and the execution context of that
   * moment.
   */
  async resolveRewindVectorClearInfra(): Promise<RewindVectorClearInfra> {
    const { vectorInfra, dbInfra, logger } = this.#services;
    return {
      vectorInfra,
      dbInfra,
      logger,
      workerPool: findService(ServiceTokens.WorkerPoolSubsystem),
      executionContext: await new VaultWorker(this.#services).getExecutionContext(),
    };
  }

  /**
   * Opens the channel, runs the work and tidies up in every outcome. Cancelling merely sends a
   * message: the result still comes from `run`, so the caller waits until the thread has ended its
   * work.
   */
  async #withPort<Result>(
    run: (port: MessagePort) => Promise<Result>,
    { signal, onWriting }: Follower = {},
  ): Promise<Result> {
    const { port1, port2 } = new MessageChannel();
    // Messages are told apart by their fields: one with `isWriting` is a notice, the other kind is
    // a request to clear vectors.
    port1.on("message", (message: RewindPortMessage) => {
      if ("isWriting" in message) onWriting?.(message.isWriting);
      else void this.#clearVectors(message).finally(() => answer(port1, "vectors-cleared"));
    });
    this.#ports.add(port1);
    const cancel = () => answer(port1, "cancel");
    signal?.addEventListener("abort", cancel);
    // A signal that was aborted earlier doesn't fire its event again, so it has to be asked. The
    // message can be sent before the thread listens, as a port queues what arrives until it is
    // started.
    if (this.#isClosing || signal?.aborted) cancel();
    try {
      return await run(port2);
    } finally {
      // The signal may outlive this run, and would otherwise keep the listener and the closed
      // port.
      signal?.removeEventListener("abort", cancel);
      this.#ports.delete(port1);
      // An open port with a listener would keep the process alive.
      port1.close();
      // Sent even if the thread failed between its two notices. A follower may therefore hear
      // `false` twice, or without a `true` before it.
      onWriting?.(false);
    }
  }

  /** Vectors that stay are found later, since their blocks are gone. */
  async #clearVectors(request: VectorClearRequest): Promise<void> {
    // Covers the gathering of the infrastructure too, so a failure there ends in the same warning
    // and doesn't fail the rewind.
    try {
      await clearRewindRemovedVectors({ ...request, infra: await this.resolveRewindVectorClearInfra() });
    } catch (error) {
      const { datastoreGuid } = request;
      this.#services.logger.warn(
        "[rewind-reconcile] Removed-vector clear failed; the vector-orphan reconciler is the backstop",
        { datastoreGuid, error: messageOf(error) },
      );
    }
  }
}

function answer(port: MessagePort, message: RewindPortAnswer): void {
  port.postMessage(message);
}
