import type { ActionInvocationContext } from "../action-definition.ts";
import type {
  ActionWorkExecutionMode,
  ActionWorkJob,
  ActionWorkPersistenceMode,
  ActionWorkSinkType,
} from "./action-work-job.ts";

/** The invocation that asks for work. */
export type ActionWorkContext = Pick<ActionInvocationContext, "ctx"> &
  Partial<
    Pick<
      ActionInvocationContext,
      "executionId" | "runExecutionId" | "surface" | "abortSignal" | "approvedCard"
    >
  >;

export interface ActionWorkRequest {
  readonly actionId: string;
  readonly input: unknown;
  readonly actionContext: ActionWorkContext;
  /** Only for work that leaves a record. */
  readonly job?: ActionWorkJob;
}

export interface ActionWorkHandlerRequest extends ActionWorkRequest {
  readonly signal: AbortSignal;
  reportProgress(progress: Partial<ActionWorkJob["progress"]>): void;
}

export interface ActionWorkOutput extends ActionWorkRequest {
  readonly output: unknown;
}

/** How a sink names what it has stored. */
export interface KeptOutput {
  readonly ref?: string;
  readonly payload?: unknown;
}

/** Where the output of work is kept. "return" hands it to the caller and stores nothing. */
export interface ActionWorkResultSink {
  readonly type: ActionWorkSinkType;
  /** Needed by every type but "return". */
  persist?(output: ActionWorkOutput): Promise<KeptOutput | undefined>;
}

/** How the work of one action is done. */
export interface ActionWorkDescriptor {
  readonly actionId: string;
  /** "durable" work with a record waits in the queue; all other work is done while its caller waits. */
  readonly executionMode: ActionWorkExecutionMode;
  /** Everything but "return-only" leaves a record. */
  readonly persistenceMode: ActionWorkPersistenceMode;
  readonly resultSinks: readonly ActionWorkResultSink[];
  readonly cancellable?: boolean;
  readonly metadata?: Readonly<Record<string, unknown>>;
  /** By default where a record is kept. */
  readonly requiresInvocationCorrelation?: boolean;
  handler(request: ActionWorkHandlerRequest): Promise<unknown>;
  /** What the caller gets for work that has not been done yet, or never will be. */
  queuedValue?(request: ActionWorkRequest): unknown;
  idempotencyKey?(input: unknown, actionContext: ActionWorkContext): string | undefined;
}

export function keepsJobRecord({ persistenceMode }: ActionWorkDescriptor): boolean {
  return persistenceMode !== "return-only";
}

/** Whether only an invocation of the action registry can ask for the work. */
export function requiresCorrelation(descriptor: ActionWorkDescriptor): boolean {
  return descriptor.requiresInvocationCorrelation ?? keepsJobRecord(descriptor);
}
