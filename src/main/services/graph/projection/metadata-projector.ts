/*
 * Works out in memory which entities one block names and which relations hold between them;
 * nothing is stored here. A projection starts with the block's own entity, then goes through the
 * mapped properties and after them the components, adding an input and an assertion for each find.
 * Assertions refer to their inputs by label, and the executor puts ids in their place. The block's
 * own entity has to stay first among the inputs, because the executor keeps the first one of each
 * label.
 */
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ResolverInput } from "../identity/resolver-records.ts";
import { type ComponentEntity, readComponentEntities } from "./component-entities.ts";
import { findComponentMapping } from "./component-mappings.ts";
import { FIELD_MAPPINGS } from "./field-mappings.ts";
import { findLanguage, identifyComponent } from "./identify-component.ts";
import { buildPrimaryInput } from "./primary-input.ts";
import {
  COMPONENT_EVIDENCE,
  type EdgeDirection,
  type ProjectedAssertion,
  type ProjectionOutput,
  type ProjectionRequest,
} from "./projection-records.ts";
import { readRelatedEntities } from "./related-entities.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.graph.metadata-projector");

/** Reads from a block's metadata which entities it names, and how they are related. Odd metadata is passed over. */
export class MetadataProjector {
  project(request: ProjectionRequest): ProjectionOutput {
    const projection = new BlockProjection(request);
    projection.addProperties();
    projection.addComponents();
    const { resolverInputs, assertions } = projection;
    const { block, entity } = request;
    logger.debug("Projected block", {
      blockId: block.id,
      entityKind: entity.type,
      assertionCount: assertions.length,
    });
    // The last three are empty because this step only reads metadata. The executor takes the
    // aliases from the resolver instead.
    return { resolverInputs, assertions, aliases: [], mergeEvents: [], suggestions: [] };
  }
}

interface Edge {
  readonly direction: EdgeDirection;
  readonly edgeKind: string;
}

/**
 * Gathers the results for a single request. The two public lists grow with each method called, so
 * an instance serves one block and each method runs once.
 */
class BlockProjection {
  readonly resolverInputs: ResolverInput[];
  readonly assertions: ProjectedAssertion[] = [];
  readonly #request: ProjectionRequest;
  readonly #primary: ResolverInput;

  constructor(request: ProjectionRequest) {
    this.#request = request;
    this.#primary = buildPrimaryInput(request.block, request.entity, request.observedAt);
    this.resolverInputs = [this.#primary];
  }

  addProperties(): void {
    const { type, properties } = this.#request.entity;
    // A type without mappings gives no relations from its properties, but its components are still
    // read.
    const mappings = Object.entries(FIELD_MAPPINGS.get(type) ?? {});
    for (const [property, mapping] of mappings) {
      // One property can name several entities: a "to" with two addresses gives two inputs and two
      // assertions.
      for (const related of readRelatedEntities(properties, property, mapping)) {
        this.#relate(this.#primary, this.#addInput(related), mapping, FROM_PROPERTY);
      }
    }
  }

  addComponents(): void {
    for (const component of readComponentEntities(this.#request.block.metadata)) {
      const mapping = findComponentMapping(component);
      const identity = mapping && identifyComponent(component, mapping, this.#request.block.sourceUid);
      // Passed over when the component has no mapping, or when neither an id nor a name was found
      // for it.
      if (!identity) continue;
      const input = this.#addInput({ kind: mapping.componentKind, ...identity });
      this.#relate(this.#primary, input, mapping, FROM_COMPONENT);
      if (mapping.emitsLanguage) this.#addLanguage(component, input);
    }
  }

  #addLanguage(component: ComponentEntity, input: ResolverInput): void {
    const label = findLanguage(component);
    if (label === undefined) return;
    // A language has no source id, so the source key on its side of the assertion is null.
    const language = this.#addInput({ kind: "Language", label });
    const edge = { direction: "primary-subject", edgeKind: "USES_LANGUAGE" } as const;
    // The component takes the place of the primary here: it is the snippet that uses Python, not
    // the turn that contains it.
    this.#relate(input, language, edge, FROM_COMPONENT);
  }

  /**
   * Gives an entity the source, datastore and time of its block and adds it to the list. An entity
   * that is named twice is added twice; the executor resolves only the first of each label.
   */
  #addInput(entity: Omit<ResolverInput, "sourceSystem" | "datastoreGuid" | "observedAt">): ResolverInput {
    const { block, observedAt } = this.#request;
    const { datasourceName: sourceSystem, datastoreGuid } = block;
    const input = { ...entity, sourceSystem, datastoreGuid, observedAt };
    this.resolverInputs.push(input);
    return input;
  }

  #relate(
    primary: ResolverInput,
    related: ResolverInput,
    { direction, edgeKind: relationKind }: Edge,
    { evidenceCode, confidence, keyOf }: Evidence,
  ): void {
    const { block, extractorId, extractorVersion, observedAt } = this.#request;
    // The direction decides which side is the subject. With "primary-subject" a turn contains a
    // snippet; with "related-subject" the two change places and the related entity comes first.
    const [subject, object] = direction === "primary-subject" ? [primary, related] : [related, primary];
    this.assertions.push({
      subjectEntityId: subject.label,
      relationKind,
      objectEntityId: object.label,
      subjectSourceKey: keyOf(subject) ?? null,
      objectSourceKey: keyOf(object) ?? null,
      extractorId,
      extractorVersion,
      sourceBlockId: block.id,
      evidenceCode,
      confidence,
      firstObservedAt: observedAt,
      lastObservedAt: observedAt,
    });
  }
}

interface Evidence {
  readonly evidenceCode: string;
  readonly confidence: number;
  /**
   * Picks the field of an input that is recorded beside its label as the source key; undefined is
   * stored as null.
   */
  readonly keyOf: (input: ResolverInput) => string | undefined;
}

const FROM_PROPERTY: Evidence = {
  evidenceCode: "direct-assertion",
  confidence: 0.95,
  // The first that is present counts, so an entity with both an email and a phone is recorded by
  // its email.
  keyOf: ({ email, phone, handle }) => email ?? phone ?? handle,
};

const FROM_COMPONENT: Evidence = {
  evidenceCode: COMPONENT_EVIDENCE,
  confidence: 0.9,
  // Used for both sides of the relation, so the block's own entity is recorded by its source id
  // here and not by an address.
  keyOf: ({ sourceId }) => sourceId,
};
