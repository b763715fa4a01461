/*
 * Turns what a block says about an entity into the id of a stored one. The rules are tried in
 * order, and the first match gives a key under which the entity is looked up or made; without a
 * match only the label is left to go by. Before a record joins by key, the source ids already
 * stored for that key are compared with its own, and a different one keeps the two apart and
 * leaves a suggestion instead. That comparison reads the aliases of earlier results, so the caller
 * has to store them before it resolves the next record.
 */
import { randomUUID } from "node:crypto";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { CanonicalizationSuggestionWriter } from "../writers/canonicalization-suggestion-writer.ts";
import { upsertCanonicalEntity } from "../writers/upsert-canonical-entity.ts";
import { DEFAULT_IDENTITY_RULES, type IdentityRule, type RuleMatch } from "./identity-rules.ts";
import { computeRecordHash } from "./label-hash.ts";
import { listOtherSourceIds } from "./other-source-ids.ts";
import type {
  AliasRecord,
  CanonicalizationSuggestion,
  MergeEvent,
  ResolutionResult,
  ResolverInput,
} from "./resolver-records.ts";
import { computeRuleInputsHash } from "./rule-inputs-hash.ts";
import { sourceIdOf } from "./source-id-of.ts";

export interface IdentityResolverParts {
  /**
   * Asked anew on each resolve, so the connection may change between calls.
   */
  readonly getDb: () => QueryConnection;
  /**
   * Must be 32 bytes. This is checked when a hash is computed, for a merge event or a suggestion,
   * and not on construction.
   */
  readonly vaultSalt: Uint8Array;
  readonly suggestionStore: Pick<CanonicalizationSuggestionWriter, "insert">;
  /**
   * Their order counts, since the first match ends the search.
   */
  readonly rules?: readonly IdentityRule[];
  readonly now?: () => number;
  readonly generateId?: () => string;
}

const logger = OTelLoggerFactory.getLogger("kestrune.graph.identity-resolver");

/**
 * Finds the entity that a block means, or makes it. The caller's transaction is the boundary, and the caller stores the
 * aliases.
 */
export class IdentityResolver {
  readonly #parts: Required<IdentityResolverParts>;

  constructor(parts: IdentityResolverParts) {
    // The given parts come last and so replace the defaults. An explicit undefined would replace
    // them too: leave a part out to get its default.
    this.#parts = { rules: DEFAULT_IDENTITY_RULES, now: Date.now, generateId: randomUUID, ...parts };
  }

  resolve(input: ResolverInput): ResolutionResult {
    const { getDb, rules, now } = this.#parts;
    const db = getDb();
    // A time of 0 is kept; only a missing one is replaced by the clock.
    const observedAt = input.observedAt ?? now();
    for (const rule of rules) {
      const match = rule.match(input);
      // Later rules are not asked. An input with both an address and a number is matched by the
      // address with the default rules, and its number doesn't become an alias.
      if (match) return this.resolveWithMatch(db, input, rule, match, observedAt);
    }
    return this.resolveLabelOnly(db, input, observedAt);
  }

  resolveWithMatch(
    db: QueryConnection,
    input: ResolverInput,
    rule: IdentityRule,
    match: RuleMatch,
    observedAt: number,
  ): ResolutionResult {
    const sourceId = sourceIdOf(input);
    // A record without a source id can't contradict another one, so it joins by key alone. With
    // card-1 stored under the key, an input with card-2 finds one conflict, and card-1 itself
    // finds none.
    const conflictingIds = sourceId ? listOtherSourceIds(db, input.kind, match.canonicalKey, sourceId) : [];
    // Has to come before the upsert, which would already join the record to the entity with this
    // key.
    if (conflictingIds.length > 0) {
      return this.#keepApart(db, input, rule, match, observedAt, conflictingIds);
    }
    const { kind: entityKind, label: canonicalLabel, sourceSystem } = input;
    // The new id is only an offer: when kind and key are known, the id of the existing entity
    // comes back and created is false.
    const { id, created } = upsertCanonicalEntity(db, {
      id: this.#parts.generateId(),
      entityKind,
      canonicalLabel,
      canonicalKey: match.canonicalKey,
      firstSeenAt: observedAt,
      lastSeenAt: observedAt,
    });
    const aliases = [toAlias(id, input, match)];
    // This alias is what listOtherSourceIds compares with when the next record arrives under the
    // same key.
    if (sourceId) {
      aliases.push({
        entityId: id,
        aliasText: sourceId,
        aliasKind: "source_id",
        sourceSystem,
        confidence: 1,
      });
    }
    // A new entity joined nothing, so it has no event. Hashing can throw here on a salt of the
    // wrong length, when the upsert has already run; undoing that is up to the caller's
    // transaction.
    const mergeEvents = created ? [] : [this.#describeMerge(id, rule, match, observedAt)];
    return { canonicalEntityId: id, created, aliases, mergeEvents, suggestions: [] };
  }

  resolveLabelOnly(db: QueryConnection, input: ResolverInput, observedAt: number): ResolutionResult {
    return this.#resolveWithoutKey(db, input, observedAt);
  }

  /** Two records share an address or a number, as families and firms do. */
  #keepApart(
    db: QueryConnection,
    input: ResolverInput,
    rule: IdentityRule,
    match: RuleMatch,
    observedAt: number,
    conflicts: readonly { readonly entityId: string; readonly sourceId: string }[],
  ): ResolutionResult {
    const { suggestionStore, generateId } = this.#parts;
    // The caller comes here only with at least one conflict. The first becomes the candidate, and
    // the source ids of all of them go to the log.
    const existingEntityId = conflicts[0]!.entityId;
    const suggestion: CanonicalizationSuggestion = {
      id: generateId(),
      ruleId: rule.id,
      ruleInputsHash: this.#hash(rule, match),
      candidateEntityIds: [existingEntityId],
      reason: "distinct-datastore-id",
      suggestedAt: observedAt,
    };
    // Stored here, unlike aliases and merge events, which are only returned.
    suggestionStore.insert(suggestion);
    logger.info("Auto-merge declined — distinct datastore source IDs", {
      ruleId: rule.id,
      existingEntityId,
      inputSourceId: sourceIdOf(input),
      conflictingIds: conflicts.map(({ sourceId }) => sourceId),
    });
    // The key stays with the other entity. The hash is made of source system, datastore and source
    // id, so two cards named alike remain two, and the same card finds its own entity again.
    const resolution = this.#resolveWithoutKey(db, input, observedAt, computeRecordHash(input));
    const aliases = [toAlias(resolution.canonicalEntityId, input, match)];
    return { ...resolution, aliases, suggestions: [suggestion] };
  }

  /**
   * Passes no canonical key to the upsert. Only a record kept apart brings a labelHash; otherwise
   * it stays undefined.
   */
  #resolveWithoutKey(
    db: QueryConnection,
    { kind: entityKind, label: canonicalLabel }: ResolverInput,
    observedAt: number,
    labelHash?: string,
  ): ResolutionResult {
    const { id, created } = upsertCanonicalEntity(db, {
      id: this.#parts.generateId(),
      entityKind,
      canonicalLabel,
      labelHash,
      firstSeenAt: observedAt,
      lastSeenAt: observedAt,
    });
    return { canonicalEntityId: id, created, aliases: [], mergeEvents: [], suggestions: [] };
  }

  #describeMerge(winnerEntityId: string, rule: IdentityRule, match: RuleMatch, mergedAt: number): MergeEvent {
    return {
      id: this.#parts.generateId(),
      winnerEntityId,
      loserEntityIds: [],
      ruleId: rule.id,
      ruleInputsHash: this.#hash(rule, match),
      actorType: "rule",
      confidence: match.confidence,
      mergedAt,
    };
  }

  #hash({ id }: IdentityRule, { hashInputs }: RuleMatch): string {
    return computeRuleInputsHash(this.#parts.vaultSalt, id, hashInputs);
  }
}

function toAlias(entityId: string, { sourceSystem }: ResolverInput, match: RuleMatch): AliasRecord {
  const { aliasText, aliasKind, confidence } = match;
  return { entityId, aliasText, aliasKind, sourceSystem, confidence };
}
