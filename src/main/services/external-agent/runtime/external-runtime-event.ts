import type { ExternalAgentEventType } from "../../../../../shared/agent/external-agent-event-type.ts";
import type { ProviderKind } from "../../../../../shared/external-agent/provider-instance.ts";
import type { PlainRecord } from "../../../../../shared/values.ts";

/** To whom and to what an event of a run belongs. */
export interface ExternalRuntimeEventRefs {
  readonly vaultId: string;
  readonly threadId: string;
  readonly runId: string;
  /** Under which the turn is kept and the user is asked. */
  readonly executionId: string;
  readonly externalRuntimeProvider: ProviderKind;
  readonly externalRuntimeInstanceId: string;
  /** Of the program's own name for its session. */
  readonly vendorSessionHash?: string | undefined;
}

/** What a program has done, in the same words for every program. */
export interface ExternalRuntimeEvent {
  readonly type: ExternalAgentEventType;
  readonly refs: ExternalRuntimeEventRefs;
  readonly payload: Readonly<PlainRecord>;
}

/** Whatever the fields say, the event belongs to the run of its refs. */
export function buildRuntimeEvent(
  type: ExternalAgentEventType,
  refs: ExternalRuntimeEventRefs,
  fields: Readonly<PlainRecord> = {},
): ExternalRuntimeEvent {
  return { type, refs, payload: { ...fields, refs, ...refs } };
}
