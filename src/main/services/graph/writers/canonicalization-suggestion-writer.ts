import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { CanonicalizationSuggestion } from "../identity/resolver-records.ts";

/** Remembers which entities may be one and the same, for somebody to decide. */
export class CanonicalizationSuggestionWriter {
  readonly #getDb: () => QueryConnection;

  constructor(getDb: () => QueryConnection) {
    this.#getDb = getDb;
  }

  /** False when the same rule has said the same before. */
  insert(suggestion: CanonicalizationSuggestion): boolean {
    const { id, ruleId, ruleInputsHash, candidateEntityIds, reason, suggestedAt } = suggestion;
    const { changes } = this.#getDb().run(
      `INSERT INTO canonicalization_suggestion
        (id, rule_id, rule_inputs_hash, candidate_entity_ids, reason, suggested_at)
        VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (rule_inputs_hash) DO NOTHING`,
      id,
      ruleId,
      ruleInputsHash,
      JSON.stringify(candidateEntityIds),
      reason,
      suggestedAt,
    );
    return changes > 0;
  }
}
