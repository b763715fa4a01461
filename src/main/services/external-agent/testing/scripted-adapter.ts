/*
 * Lets tests play the part of an external program without starting one. A turn that starts is
 * recorded, given the ids that its events need, and then left to `perform`, which a test may
 * replace with its own script. What the script says goes through `tell`, which builds a runtime
 * event and hands it to the `emit` of the turn's context. The registry built at the end lets code
 * that expects runtime programs find this adapter.
 */
import { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { checkCodexManagedControls } from "../codex/home/check-codex-managed-controls.ts";
import type { RuntimePrograms } from "../probes/create-runtime-programs.ts";
import { buildRuntimeStatus } from "../runtime/build-runtime-status.ts";
import type {
  ExternalLiveModel,
  ExternalRuntimeAdapter,
  ExternalTurnStartContext,
} from "../runtime/external-runtime-adapter.ts";
import { ExternalRuntimeAdapterRegistry } from "../runtime/external-runtime-adapter-registry.ts";
import { buildRuntimeEvent, type ExternalRuntimeEventRefs } from "../runtime/external-runtime-event.ts";

export type Tell = (type: ExternalAgentEventType, fields?: PlainRecord) => void;

/** Answers without a program: a test says how. */
export class ScriptedAdapter implements ExternalRuntimeAdapter {
  readonly providerKind = "codex";
  readonly turns: ExternalTurnStartContext[] = [];
  readonly cancelled: string[] = [];
  models: readonly ExternalLiveModel[] = [];
  readonly ready = buildRuntimeStatus({
    runtimeState: "ready",
    billingSource: "subscription_local_auth",
    fingerprintMaterial: {},
  });

  /**
   * A field and not a method, so that a test can assign another answer; this one reads `ready`
   * only when asked.
   */
  probe: ExternalRuntimeAdapter["probe"] = async () => this.ready;

  perform: (context: ExternalTurnStartContext, tell: Tell) => unknown = (_context, tell) => {
    tell(ExternalAgentEventType.CONTENT_DELTA, { delta: "The heron is fed." });
    tell(ExternalAgentEventType.TURN_COMPLETED, { terminalReason: "completed" });
  };

  async listModels(): Promise<readonly ExternalLiveModel[]> {
    return this.models;
  }

  async startTurn(context: ExternalTurnStartContext): Promise<void> {
    // Recorded before the first event, so a turn whose script throws can still be found in
    // `turns`.
    this.turns.push(context);
    const { runId, executionId, instance, scope } = context;
    const refs: ExternalRuntimeEventRefs = {
      vaultId: scope.vaultId,
      threadId: scope.threadId,
      runId,
      executionId,
      externalRuntimeProvider: "codex",
      externalRuntimeInstanceId: instance.id,
    };
    const tell: Tell = (type, fields) => context.emit(buildRuntimeEvent(type, refs, fields));
    tell(ExternalAgentEventType.SESSION_STARTED);
    // Awaited, so the turn settles only with its script, and an error thrown there rejects
    // `startTurn`.
    await this.perform(context, tell);
  }

  async cancelTurn(runId: string): Promise<void> {
    // Only noted: a `perform` that is still waiting goes on until its own script ends it.
    this.cancelled.push(runId);
  }

  async shutdown(): Promise<void> {}
}

export async function openScriptedPrograms(adapter: ScriptedAdapter): Promise<RuntimePrograms> {
  const adapters = new ExternalRuntimeAdapterRegistry();
  adapters.register(adapter);
  return { adapters, controls: { codex: checkCodexManagedControls, claude: () => ({}) } };
}
