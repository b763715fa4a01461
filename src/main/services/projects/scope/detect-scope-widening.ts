/*
 * Finds the conversations that could read more if a rule were added to a project. Those without a
 * lock, and those whose lock follows the project, are told from the lock alone. For the rest, the
 * rule is really added in a write transaction, the resulting datastores are read, and a thrown
 * error undoes the transaction while carrying the result out. Each remaining lock is then compared
 * with that trial scope.
 */
import type {
  DetectScopeWideningResponse,
  ProposedScopeRule,
} from "../../../../../shared/projects/scope-rule.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import type { ThreadWithScope } from "../../agent/memory/scope/list-threads-with-scope.ts";
import { ScopeEnforcer } from "../../agent/memory/scope/scope-enforcer.ts";
import type { ThreadScopeLock } from "../../agent/memory/scope/thread-scope-lock.ts";
import { getResolvedScope } from "./resolve-scope.ts";
import type { ScopeRuleEngine } from "./scope-rule-engine.ts";

type LockedThread = ThreadWithScope & { readonly scopeLock: ThreadScopeLock };

/** A rule, and those that would go with its coming. */
export type RuleTrial = ProposedScopeRule & { readonly withoutRuleIds?: readonly number[] | undefined };

interface Proposal {
  readonly projectId: number;
  readonly rule: RuleTrial;
  readonly threads: readonly ThreadWithScope[];
  /** Undefined where there is no vault to be opened. */
  openVault(): Promise<Pick<UserVault, "write"> | undefined>;
}

/** Thrown to have a transaction undone. */
class UndoneTrial extends Error {
  readonly datastoreIds: readonly string[];

  constructor(datastoreIds: readonly string[]) {
    super("The rule was only tried");
    this.datastoreIds = datastoreIds;
  }
}

const NOTHING_WIDENS: DetectScopeWideningResponse = {
  wouldWiden: false,
  affectedThreadIds: [],
  unlockedThreadIds: [],
};

/** Which conversations a rule would let read more. Nothing is changed. */
export async function detectScopeWidening(
  engine: ScopeRuleEngine,
  { projectId, rule, threads, openVault }: Proposal,
): Promise<DetectScopeWideningResponse> {
  if (rule.action === "exclude" || threads.length === 0) return NOTHING_WIDENS;
  const unlocked = threads.filter(({ scopeLock }) => !scopeLock);
  const locked = threads.filter((thread): thread is LockedThread => thread.scopeLock !== null);
  // Such a lock names the project but no datastores, so it grows with the project and needs no
  // trial. The lock holds the project's id as text, hence String.
  const followsProject = ({ scopeLock }: LockedThread) =>
    scopeLock.projectId === String(projectId) && scopeLock.datastoreIds === null;
  const affected = locked.filter(followsProject);
  const limited = locked.filter((thread) => !followsProject(thread));
  // The vault is opened and written to only if some lock can't be judged without the trial.
  if (limited.length > 0) {
    const vault = await openVault();
    if (!vault) return NOTHING_WIDENS;
    const scope = { projectId, datastoreIds: await tryRule(engine, vault, projectId, rule) };
    // A kind of sources and a search let them also read what comes later.
    const isOpen = rule.ruleType !== "datastore";
    // Example for a datastore rule: if the trial gives 1, 2 and 3, a lock on 1 and 2 is affected,
    // and one on all three is not. For other rule types, any lock with a list of datastores counts
    // as affected.
    affected.push(
      ...limited.filter(
        ({ scopeLock }) =>
          (isOpen && scopeLock.datastoreIds !== null) ||
          !ScopeEnforcer.intersectScope(scopeLock, scope).allowed,
      ),
    );
  }
  return {
    wouldWiden: affected.length + unlocked.length > 0,
    affectedThreadIds: affected.map(({ id }) => id),
    unlockedThreadIds: unlocked.map(({ id }) => id),
  };
}

/** The datastores that the project would cover with the rule. */
async function tryRule(
  engine: ScopeRuleEngine,
  vault: Pick<UserVault, "write">,
  projectId: number,
  { withoutRuleIds = [], ...rule }: RuleTrial,
): Promise<readonly string[]> {
  try {
    // Both ways out of this callback throw, hence never: returning normally would let the trial be
    // committed.
    return await vault.write((connection: QueryConnection): never => {
      // Removals come first, or a rule that replaces an equal one would be refused as already
      // existing.
      for (const ruleId of withoutRuleIds) engine.removeScopeRule(connection, projectId, ruleId);
      const added = engine.addScopeRule(connection, { ...rule, projectId });
      if (!added.success) {
        throw new Error(`detectScopeWideningImpact: simulated addScopeRule failed — ${added.error}`);
      }
      throw new UndoneTrial(getResolvedScope(connection, projectId).datastoreIds.map(String));
    });
  } catch (error) {
    // Only the trial's own error is a result. A refused rule or a failing database goes on to the
    // caller.
    if (error instanceof UndoneTrial) return error.datastoreIds;
    throw error;
  }
}
