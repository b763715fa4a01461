/*
 * Fills in a full runtime status from the parts an adapter knows. Fields that weren't given are
 * left out rather than set to undefined, and the fingerprint is a digest of the canonical JSON of
 * what the program is started with.
 */
import type {
  ExternalRuntimeStatus,
  RuntimeCapabilities,
  RuntimeDiagnostic,
} from "../../../../../shared/external-agent/external-runtime-status.ts";
import { canonicalJson } from "../../agent/memory/canonical-json.ts";
import { digestOf } from "../../agent/memory/digest.ts";

export interface RuntimeStatusInput
  extends Pick<ExternalRuntimeStatus, "runtimeState" | "billingSource">,
    Partial<Pick<ExternalRuntimeStatus, "accountLabel" | "warnings" | "policySource" | "lastProbedAt">>,
    Partial<RuntimeDiagnostic> {
  readonly capabilities?: Partial<RuntimeCapabilities>;
  /** What the program is started with. It names no secret. */
  readonly fingerprintMaterial: Readonly<Record<string, unknown>>;
}

/**
 * Laid under the given capabilities, so whatever an adapter doesn't name counts as unsupported.
 */
const NO_CAPABILITIES: RuntimeCapabilities = {
  supportsAppServer: false,
  supportsMcp: false,
  supportsDynamicTools: false,
  supportsCancellation: false,
};

export function buildRuntimeStatus(input: RuntimeStatusInput): ExternalRuntimeStatus {
  const { runtimeState, billingSource, accountLabel, warnings, policySource, diagnosticCode, detail } = input;
  // These defaults show up only along with a diagnostic code; without one, the detail is dropped
  // too.
  const { recoverable = true, nextAction = "refresh_status" } = input;
  const lastProbedAt = input.lastProbedAt ?? Date.now();
  return {
    runtimeState,
    billingSource,
    lastProbedAt,
    ...(accountLabel !== undefined && { accountLabel }),
    capabilities: { ...NO_CAPABILITIES, ...input.capabilities },
    ...(diagnosticCode !== undefined && {
      diagnostic: { diagnosticCode, recoverable, nextAction, ...(detail !== undefined && { detail }) },
    }),
    ...(warnings && { warnings }),
    ...(policySource && { policySource }),
    fingerprint: digestOf(canonicalJson(input.fingerprintMaterial)),
  };
}
