/*
 * Declares what a chat run takes from the rest of the application, as types alone, so nothing here
 * exists at run time. Where a service is narrowed with Pick, a run can use just the named methods,
 * and a caller may hand in a small object that has no more than these. The parts of the toolbox
 * are included by extension, so one object serves both.
 */
import type { AppStateSnapshot } from "../../../../../../shared/agent/app-state-snapshot.ts";
import type { CentralEventBus } from "../../../../core/event-bus/central-event-bus.ts";
import type { DatabaseAPI } from "../../../../database/database-api.ts";
import type { CollectionService } from "../../../collections/collection-service.ts";
import type { ReceiptStore } from "../../../receipts/receipt-store.ts";
import type { AgentRegistry } from "../../agents/agent-registry.ts";
import type { RunScopes } from "../../attachments/actions/run-scopes.ts";
import type { TurnAttachmentInput } from "../../attachments/resolution/turn-attachment-input.ts";
import type { IDerivedContextProvider } from "../../memory/context/derived/derived-context.ts";
import type { IMemoryRetrieval } from "../../memory/context/retrieval/memory-retrieval.ts";
import type { ModelExpenses } from "../../usage/model-expenses.ts";
import type { AgentWorkspaces } from "../../workspace/agent-workspaces.ts";
import type { EnginePublisher } from "../engine-publisher.ts";
import type { EngineStores } from "../engine-stores.ts";
import type { LiveAnswers } from "../live-answers.ts";
import type { CompensationRunner, RunConfig } from "../steps/run-config.ts";
import type { RunResult, RunState } from "../steps/run-result.ts";
import type { ThreadAuthority } from "../thread-authority.ts";
import type { ChatTurnKeeper } from "../turns/turn-keeper-type.ts";
import type { ToolboxParts } from "./run-toolbox.ts";

/**
 * These two come out of openAttachmentServices and don't stand among the parts, because a run may
 * never need them.
 */
export type LiveAttachmentServices = Pick<TurnAttachmentInput, "workspaceService" | "grantService">;

/** What answers are made with. Whatever is optional is missing from them where it isn't given. */
export interface ChatRunnerParts extends ToolboxParts {
  readonly eventBus: Pick<CentralEventBus, "publish" | "subscribe">;
  /** "live" for ordinary use. */
  readonly runMode: string;
  readonly publisher: Pick<EnginePublisher, "publish" | "resolveVersionInfo">;
  readonly registry: AgentRegistry;
  readonly stores: Pick<
    EngineStores,
    "connection" | "messageStore" | "messagePartsStore" | "summaryCheckpointStore" | "stepJournalStore"
  >;
  /**
   * Gives the parts of an answer while it is still being written, looked up by the id of its job.
   */
  readonly answers: Pick<LiveAnswers, "getParts">;
  readonly threads: Pick<
    ThreadAuthority,
    "getThreadMetadata" | "updateThreadMetadata" | "getParsedThreadScopeLock" | "resolveAgentProjectId"
  >;
  /** For the vaults, as the application itself. */
  readonly database: Pick<DatabaseAPI, "vault">;
  /**
   * Typed by its one method: a configuration and a first state go in, and the promise gives the
   * result of the run.
   */
  readonly stepEngine: { run(config: RunConfig, initialState: RunState): Promise<RunResult> };
  readonly turnKeeper: ChatTurnKeeper;
  readonly expenses: ModelExpenses;
  /** Tells actions for which conversation a run calls them. */
  readonly runScopes?: Pick<RunScopes, "begin"> | undefined;
  readonly receiptStore?: Pick<ReceiptStore, "save" | "saveStandaloneInvocation"> | undefined;
  readonly compensationRunner?: CompensationRunner | undefined;
  /**
   * A function instead of a snapshot, so the state is read at the moment of the call. It may give
   * undefined even where it is provided.
   */
  readonly readAppState?: (() => AppStateSnapshot | undefined) | undefined;
  /**
   * An answer must not depend on it: if it never settles, the run goes on and its receipt lists
   * the retrieval as omitted.
   */
  readonly memoryRetrieval?: IMemoryRetrieval | undefined;
  readonly derivedContextProvider?: IDerivedContextProvider | undefined;
  /** Asked on every use. */
  readonly collectionServiceProvider?:
    | (() => Pick<CollectionService, "resolveCollection"> | undefined)
    | undefined;
  /** What was attached to earlier questions. */
  readonly workspaces?: Pick<AgentWorkspaces, "listAttached"> | undefined;
  /** Their databases are opened for the first message that something is attached to. */
  readonly openAttachmentServices?: (() => Promise<LiveAttachmentServices | undefined>) | undefined;
}
