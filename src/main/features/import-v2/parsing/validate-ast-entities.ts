/*
 * Compares the media entities in a block's metadata with the nodes of its parsed text and reports
 * contradictions in both directions. The tree is first indexed by node type and address, then each
 * entity's addresses are looked up in that index, and the node types found decide whether there is
 * a diagnostic. Findings are logged as warnings and returned; none of them is thrown.
 */
import type { PlainRecord } from "../../../../../shared/values.ts";
import { type ComponentEntity, componentEntitiesOf, isMediaEntity } from "./component-entity.ts";
import type { SyntaxNode } from "./syntax-node.ts";

export interface AstEntityDiagnostic {
  readonly type: "content_entity_missing_ast_node" | "metadata_entity_has_ast_match";
  readonly entityId: string;
  readonly entityType: string;
  readonly message: string;
}

/** Tells developers of importers where the entities of a block and its text contradict each other. */
export function validateAstEntities(
  root: SyntaxNode,
  metadata: PlainRecord | undefined,
): AstEntityDiagnostic[] {
  // An entity that tells neither source nor placement makes no claim about where it belongs, so
  // there is nothing to contradict.
  const entities = componentEntitiesOf(metadata).filter(
    (entity) => isMediaEntity(entity) && (entity.source || entity.placement),
  );
  if (entities.length === 0) return [];
  // Built once and spread into an array, because it is searched again for every entity.
  const urls = [...indexNodeUrlsByType(root)];
  const diagnostics = entities.flatMap((entity) => {
    const addresses = addressesOf(entity);
    // Collects the type of each group that knows at least one of the addresses. If an image and a
    // link share a url, the result is ["image", "link"]; the empty array adds nothing.
    const types = urls.flatMap(([type, known]) =>
      addresses.some((address) => known.has(address)) ? type : [],
    );
    // flatMap drops the empty array, so entities without a finding leave no gap in the list.
    return diagnose(entity, types, addresses[0]) ?? [];
  });
  for (const { message } of diagnostics) console.warn(`[ast-augmenter-validator] ${message}`);
  return diagnostics;
}

/**
 * Walks with its own stack, so a deep tree can't exhaust the call stack. Nodes come in no reading
 * order, which doesn't matter for sets.
 */
export function indexNodeUrlsByType(root: SyntaxNode): Map<string, Set<string>> {
  const urlsByType = new Map<string, Set<string>>();
  const pending = [root];
  for (let node = pending.pop(); node; node = pending.pop()) {
    const { url, data } = node as { url?: unknown; data?: { attachmentIdentifier?: unknown } };
    // Some texts know an attachment only by its name in their source.
    const address = url || data?.attachmentIdentifier;
    // Nodes without a type or a non-empty string address are left out of the index, but their
    // children are still walked.
    if (node.type && typeof address === "string" && address) {
      const urls = urlsByType.get(node.type) ?? new Set();
      urlsByType.set(node.type, urls.add(address));
    }
    for (const child of node.children ?? []) pending.push(child);
  }
  return urlsByType;
}

/**
 * Empty and missing addresses are removed; otherwise an entity could seem to have an address that
 * it lacks.
 */
function addressesOf({ entity_properties }: ComponentEntity): string[] {
  const { resource_uri, asset_uri, attachment_identifier } = entity_properties ?? {};
  return [resource_uri, asset_uri, attachment_identifier].filter((address) => !!address) as string[];
}

function diagnose(
  entity: ComponentEntity,
  nodeTypes: readonly string[],
  address: string | undefined,
): AstEntityDiagnostic | undefined {
  const { component_id: entityId, entity_type: entityType, source, placement } = entity;
  const side = source ? `source: "${source}"` : `placement: "${placement}"`;
  const subject = `source protocol: ${entityType} entity "${entityId}" has ${side} but`;
  // A source outranks placement: with source "metadata" and placement "inline", only isInMetadata
  // is true. A source that is neither "content" nor "metadata" makes both false and yields no
  // diagnostic.
  const isInContent = source ? source === "content" : placement === "inline";
  const isInMetadata = source ? source === "metadata" : placement === "appended";
  if (isInContent && nodeTypes.length === 0) {
    const message = `${subject} no matching AST node was found. The parser may have missed it.`;
    return { type: "content_entity_missing_ast_node", entityId, entityType, message };
  }
  // The text may link to a file that stands beside it.
  if (isInMetadata && nodeTypes.some((type) => type !== "link")) {
    const message = `${subject} a matching AST node already exists (url: ${address}). The augmenter will create a duplicate.`;
    return { type: "metadata_entity_has_ast_match", entityId, entityType, message };
  }
  return undefined;
}
