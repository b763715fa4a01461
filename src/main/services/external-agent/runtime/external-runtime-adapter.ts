import type { SideEffectClass } from "../../../../../shared/actions/action-capabilities.ts";
import type { ExternalRuntimeStatus } from "../../../../../shared/external-agent/external-runtime-status.ts";
import type {
  ProviderInstance,
  ProviderKind,
} from "../../../../../shared/external-agent/provider-instance.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { McpTool } from "../../mcp-bridge/tools/mcp-tool-adapter.ts";
import type { McpToolResult } from "../../mcp-bridge/tools/mcp-tool-result.ts";
import type { AnswerForModels } from "../../vault-query/tool-results/projected-tool-result.ts";
import type { ExternalRuntimeApprovalBridge } from "../launch/external-runtime-approval-bridge.ts";
import type { ExternalRunScope } from "../scope/external-run-context-factory.ts";
import type { ExternalRuntimeEvent } from "./external-runtime-event.ts";
import type { ExternalTurnRequest } from "./external-turn-request.ts";

export interface ExternalLiveModel {
  readonly id: string;
  readonly displayName?: string;
}

export interface ExternalTool extends McpTool {
  readonly sideEffectClass?: SideEffectClass;
}

export interface ExternalToolResult extends McpToolResult {
  /** For the application alone: the program must not get it. */
  readonly privateMeta?: Readonly<PlainRecord>;
  /** Which of both forms the program's model reads, where they say the same. */
  readonly readAs?: AnswerForModels["readAs"];
}

/** The vault's tools, for one run and as long as it goes on. */
export interface ExternalToolBridge {
  listTools(): Promise<readonly ExternalTool[]>;
  callTool(name: string, args: Readonly<PlainRecord>): Promise<ExternalToolResult>;
  expire(reason: string): void;
}

export interface ExternalTurnStartContext {
  readonly runId: string;
  readonly executionId: string;
  readonly instance: ProviderInstance;
  readonly request: ExternalTurnRequest;
  readonly scope: ExternalRunScope;
  readonly executionContext: ExecutionContext;
  readonly toolBridge?: ExternalToolBridge | undefined;
  /** Without it, nobody can be asked: what the program wants to do is refused. */
  readonly approvalBridge?: Pick<ExternalRuntimeApprovalBridge, "requestApproval"> | undefined;
  /** To be told of everything at once, in the program's order. */
  emit(event: ExternalRuntimeEvent): void;
}

/** Speaks with the programs of one maker, and tells of them in the words that hold for all. */
export interface ExternalRuntimeAdapter {
  readonly providerKind: ProviderKind;
  /** Whatever keeps the program from working is a status, never a failure. */
  probe(instance: ProviderInstance): Promise<ExternalRuntimeStatus>;
  /** Each once, in the program's order. None where the program is missing or not allowed. */
  listModels(instance: ProviderInstance): Promise<readonly ExternalLiveModel[]>;
  /**
   * Every turn that has reported `SESSION_STARTED` ends with exactly one of `TURN_COMPLETED`, `TURN_FAILED` and
   * `TURN_CANCELLED`, also when the program dies or falls silent. Only one that `cancelTurn` has stopped reports nothing
   * more. What fails at the start is thrown as well.
   */
  startTurn(context: ExternalTurnStartContext): Promise<void>;
  /** Does nothing for a run that has ended. */
  cancelTurn(runId: string, reason?: string): Promise<void>;
  /** Stops whatever still runs. */
  shutdown(): Promise<void>;
}
