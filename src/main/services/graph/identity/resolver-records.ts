/** An entity as one block names it. */
export interface ResolverInput {
  readonly kind: string;
  readonly label: string;
  readonly email?: string | undefined;
  readonly phone?: string | undefined;
  readonly handle?: string | undefined;
  /** The entity's id in its source. */
  readonly sourceId?: string | undefined;
  /** The name of the data source. */
  readonly sourceSystem?: string | undefined;
  readonly datastoreGuid: string;
  /** Milliseconds. */
  readonly observedAt?: number | undefined;
}

/** A name or number under which an entity was seen. */
export interface AliasRecord {
  readonly entityId: string;
  readonly aliasText: string;
  readonly aliasKind: string;
  readonly sourceSystem?: string | undefined;
  readonly confidence: number;
}

export interface MergeEvent {
  readonly id: string;
  readonly winnerEntityId: string;
  readonly loserEntityIds: readonly string[];
  readonly ruleId: string;
  readonly ruleInputsHash: string;
  readonly actorType: "rule";
  readonly confidence: number;
  readonly mergedAt: number;
}

/** A merge that a rule proposed, and that was not made. */
export interface CanonicalizationSuggestion {
  readonly id: string;
  readonly ruleId: string;
  readonly ruleInputsHash: string;
  readonly candidateEntityIds: readonly string[];
  readonly reason: "distinct-datastore-id";
  readonly suggestedAt: number;
}

export interface ResolutionResult {
  readonly canonicalEntityId: string;
  readonly created: boolean;
  readonly aliases: readonly AliasRecord[];
  readonly mergeEvents: readonly MergeEvent[];
  readonly suggestions: readonly CanonicalizationSuggestion[];
}
