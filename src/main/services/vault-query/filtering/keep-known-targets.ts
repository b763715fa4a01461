import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import { thereIsNo, thereIsNoDatastore } from "../../action-registry/there-is-no.ts";
import type { NamedThings } from "../../reading-scope/find-missing-things.ts";
import { askVault, type VaultQuestion } from "../ask-vault.ts";

/** Of any action that takes a list of them. */
interface Predicate {
  readonly type: string;
  readonly datastoreIds?: readonly number[];
  readonly projectId?: number;
  readonly rootId?: number;
}

interface KnownTargets<Kept> {
  readonly predicates: readonly Kept[];
  /** Name the datastores that were left out. */
  readonly limitations: readonly string[];
}

/**
 * Refuses a model's question about something that isn't there for it: "none" would be a wrong answer. Of several datastores,
 * it gets an answer about the others.
 */
export async function keepKnownTargets<Kept extends Predicate>(
  question: VaultQuestion,
  predicates: readonly Kept[],
): Promise<KnownTargets<Kept>> {
  const { ctx, surface, requestedDatastoreIds } = question.invocation;
  const named = listTargets(predicates, requestedDatastoreIds);
  const isAboutAll = Object.values(named).every((ids: readonly number[]) => ids.length === 0);
  if (isAboutAll || !actsForAnAgent(ctx.type, surface)) return { predicates, limitations: [] };
  const reply = await askVault(question, (vault, reader) =>
    vault.read("missingThings", { ...named, reader }),
  );
  // What comes next fails in the same way, and says so.
  if ("limitation" in reply) return { predicates, limitations: [] };
  const { datastoreIds, projectIds, blockIds } = reply.answer;
  if (projectIds[0] !== undefined) throw thereIsNo("project", projectIds[0]);
  if (blockIds[0] !== undefined) throw thereIsNo("block", blockIds[0]);
  return {
    predicates: predicates.map((predicate) => withoutDatastores(predicate, datastoreIds)),
    limitations: datastoreIds.map((id) => `datastore-not-found:${id}`),
  };
}

/** What a caller may read of can stand in the predicates without having been asked for. */
function listTargets(
  predicates: readonly Predicate[],
  requestedDatastoreIds: readonly number[] = predicates.flatMap(({ datastoreIds = [] }) => datastoreIds),
): NamedThings {
  return {
    datastoreIds: [...new Set(requestedDatastoreIds)],
    projectIds: predicates.flatMap(({ projectId = [] }) => projectId),
    blockIds: predicates.flatMap(({ rootId = [] }) => rootId),
  };
}

function withoutDatastores<Kept extends Predicate>(predicate: Kept, missing: readonly number[]): Kept {
  const { datastoreIds } = predicate;
  if (!datastoreIds) return predicate;
  const known = datastoreIds.filter((id) => !missing.includes(id));
  if (known.length === 0) throw thereIsNoDatastore(missing);
  return { ...predicate, datastoreIds: known };
}
