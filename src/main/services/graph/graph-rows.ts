/** Of `canonical_entity`. Writers make entities active; readers leave out those that are "deprecated". */
export interface CanonicalEntityRow {
  readonly id: string;
  readonly entity_kind: string;
  readonly canonical_label: string;
  /** What an identity rule knows the entity by. Null for those of whom only a label is known. */
  readonly canonical_key: string | null;
  readonly label_hash: string | null;
  readonly status: string;
  readonly first_seen_at: number;
  readonly last_seen_at: number;
}

/** Of `entity_alias`: a name or number under which an entity was seen. */
export interface EntityAliasRow {
  readonly id: string;
  readonly entity_id: string;
  readonly alias_text: string;
  readonly alias_kind: string;
  /** The name of the data source. */
  readonly source_system: string | null;
  readonly confidence: number;
}

export type AssertionStatus = "active" | "retracted";

/** Of `relation_assertion`: a relation between two entities, as one block states it. */
export interface RelationAssertionRow {
  readonly id: string;
  readonly subject_entity_id: string;
  readonly relation_kind: string;
  readonly object_entity_id: string;
  readonly subject_source_key: string | null;
  readonly object_source_key: string | null;
  readonly extractor_id: string;
  readonly extractor_version: string;
  readonly source_block_id: number;
  readonly evidence_code: string;
  readonly confidence: number;
  readonly status: AssertionStatus;
  readonly first_observed_at: number;
  readonly last_observed_at: number;
}

/** Of `assertion_evidence`: a block that supports an assertion. The row goes with the block. */
export interface AssertionEvidenceRow {
  readonly assertion_id: string;
  readonly block_id: number;
  readonly evidence_kind: string;
  readonly weight: number;
}
