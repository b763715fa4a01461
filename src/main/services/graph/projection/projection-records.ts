import type { PlainRecord } from "../../../../../shared/values.ts";
import type {
  AliasRecord,
  CanonicalizationSuggestion,
  MergeEvent,
  ResolverInput,
} from "../identity/resolver-records.ts";
import type { AssertionWrite } from "../writers/assertions.ts";

/** What a block is about, as its importer describes it. */
export interface ProjectedEntity extends PlainRecord {
  readonly type: string;
  readonly subtype: string;
  readonly properties: PlainRecord;
}

export interface ProjectionRequest {
  readonly block: {
    readonly id: number;
    readonly sourceUid: string;
    readonly datastoreGuid: string;
    readonly datasourceName: string;
    readonly metadata?: PlainRecord | undefined;
  };
  readonly entity: ProjectedEntity;
  readonly extractorId: string;
  readonly extractorVersion: string;
  /** Milliseconds. */
  readonly observedAt: number;
}

/** In the place of the entities' ids are the labels of their resolver inputs. */
export type ProjectedAssertion = Omit<AssertionWrite, "id" | "status">;

export interface ProjectionOutput {
  readonly resolverInputs: readonly ResolverInput[];
  readonly assertions: readonly ProjectedAssertion[];
  readonly aliases: readonly AliasRecord[];
  readonly mergeEvents: readonly MergeEvent[];
  readonly suggestions: readonly CanonicalizationSuggestion[];
}

/** The evidence code of what a component of a block states. */
export const COMPONENT_EVIDENCE = "component-entity";

export type EdgeDirection = "primary-subject" | "related-subject";
