import type { QueryScope, VaultQueryEnvelope } from "../../../../shared/vault-query/vault-query-envelope.ts";

/** The answer that holds nothing but the reason. Agents go on with it, where an error would end their work. */
export function answerNothing<Summary = undefined>(
  derivationMethod: string,
  scope: QueryScope,
  limitation: string,
  summary?: Summary,
) {
  return {
    hits: [],
    derivation_method: derivationMethod,
    scope,
    limitations: [limitation],
    summary: summary as Summary,
  } satisfies VaultQueryEnvelope<never, Summary>;
}
