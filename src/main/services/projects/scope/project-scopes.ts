/*
 * Answers requests about what a project covers by pairing the vault access of its base class with
 * a rule engine and the functions that resolve and preview scope. Rule changes run inside one
 * write, which also compares the including rules before and after where a widening has to be
 * reported. Once that write has finished, a changed saved-search rule starts a background run that
 * refills the blocks found for the project. Resolving, conditions and previews read those blocks
 * from the database, so they can still show the old ones for a while. Most requests yield an
 * outcome, while the previews pass an empty result as their fallback.
 */
import type { CoveredEntries } from "../../../../../shared/projects/covered-entries.ts";
import type { Outcome, Refusal } from "../../../../../shared/projects/project-record.ts";
import type { ChangeScopeRequest, OfProject } from "../../../../../shared/projects/project-requests.ts";
import type {
  ScopeManifestPreview,
  ScopeRuleListing,
  ScopeSummary,
} from "../../../../../shared/projects/scope-preview.ts";
import type {
  DetectScopeWideningResponse,
  ProposedScopeRule,
  ScopeRuleChanges,
  ScopeRuleResponse,
} from "../../../../../shared/projects/scope-rule.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import type { WiderScope } from "../../agent/memory/scope/follow-project.ts";
import type { ThreadWithScope } from "../../agent/memory/scope/list-threads-with-scope.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { ProjectDocuments } from "../documents/project-documents.ts";
import type { ProjectVaults } from "../project-vaults.ts";
import { detectScopeWidening, type RuleTrial } from "./detect-scope-widening.ts";
import { listCoveredEntries } from "./list-covered-entries.ts";
import {
  buildScopeWhereClause,
  getIncludingRules,
  getResolvedScope,
  type IncludingRule,
  type ResolvedProjectScope,
  type ScopeWhereClause,
} from "./resolve-scope.ts";
import {
  getProjectScopeManifestPreview,
  getResolvedMemberPreview,
  getScopeSummary,
} from "./scope-previews.ts";
import {
  findTargetName,
  type NewScopeRule,
  queryOf,
  type RulesToList,
  ScopeRuleEngine,
} from "./scope-rule-engine.ts";

/** What a conversation of the project's agent may read. */
export interface ProjectScope extends ResolvedProjectScope {
  /** The queries of the project's saved searches. */
  readonly searchIds: readonly string[];
  readonly includingRules: readonly IncludingRule[];
}

interface Widening {
  /** What conversations may read more, if the person lets them. */
  readonly wider: WiderScope;
}

/**
 * The rules as the database returned them, in the order in which the request named them.
 */
interface ChangedRules extends Widening {
  readonly added: readonly ScopeRuleResponse[];
  readonly removed: readonly ScopeRuleResponse[];
}

/**
 * Ids may arrive as text. They go through Number before they are compared with the project's
 * datastore ids.
 */
type RuntimeDatastoreIds = readonly (number | string)[];

const DEFAULT_RULES_SAMPLE = 10;
const DEFAULT_MANIFEST_SAMPLE = 12;

const NOT_FOUND: Refusal = { success: false, error: "Project not found" };

/**
 * Both preview methods hand out this one object as their fallback, so it must not be changed in
 * place.
 */
export const EMPTY_PREVIEW = {
  resolvedCount: 0,
  totalBlockCount: 0,
  searchBlockCount: 0,
  sample: [],
  truncated: false,
};

/** Hears that the saved searches of a project have run. */
export type HearOfSearches = (project: OfProject) => void;

/** What projects cover, and the rules that decide about it. */
export class ProjectScopes extends ProjectDocuments {
  protected readonly logger = OTelLoggerFactory.getLogger("kestrune.services.project");
  /**
   * Field initializers run from top to bottom, so the logger has to stay declared above the engine
   * that receives it.
   */
  readonly #scopeEngine = new ScopeRuleEngine(this.logger);
  readonly #hearOfSearches: HearOfSearches | undefined;

  constructor(vaults: ProjectVaults, hearOfSearches?: HearOfSearches) {
    super(vaults);
    this.#hearOfSearches = hearOfSearches;
  }

  resolveProjectScope(vaultId: string, projectId: number): Promise<Outcome<{ scope: ProjectScope }>> {
    return this.vaults.work(vaultId, "resolveProjectScope", "Scope resolution failed", async (vault) => {
      const connection = vault.connect();
      const scope = getResolvedScope(connection, projectId);
      // An embedded datastore of 0 stands for a project without a row, so it becomes a refusal and
      // not an empty scope.
      if (scope.embeddedDatastoreId === 0) return NOT_FOUND;
      const searches = this.#scopeEngine.listScopeRules(connection, projectId, { ruleType: "saved_search" });
      const searchIds = searches.map(({ targetId }) => targetId);
      const includingRules = getIncludingRules(connection, projectId);
      return { success: true, scope: { ...scope, searchIds, includingRules } };
    });
  }

  /**
   * Doesn't check that the project exists, unlike resolveProjectScope. The parameters belong to
   * the placeholders of the clause in their order, so a caller that joins further conditions has
   * to keep both in step.
   */
  buildScopeWhereClauseForVault(
    vaultId: string,
    projectId: number,
  ): Promise<Outcome<{ whereClause: ScopeWhereClause }>> {
    return this.vaults.work(
      vaultId,
      "buildScopeWhereClauseForVault",
      "WHERE clause build failed",
      async (vault) => ({ success: true, whereClause: buildScopeWhereClause(vault.connect(), projectId) }),
    );
  }

  addScopeRule(
    vaultId: string,
    rule: NewScopeRule,
  ): Promise<Outcome<{ rule: ScopeRuleResponse } & Widening>> {
    return this.vaults.work(vaultId, "addScopeRule", "Failed to add scope rule", async (vault) => {
      // The rules are read on both sides of the insertion and within the same write, so the
      // difference comes from this rule alone. The engine refuses before it inserts, so a refusal
      // can be returned as a value with nothing to undo.
      const added = await vault.write((rows) => {
        const before = getIncludingRules(rows, rule.projectId);
        const outcome = this.#scopeEngine.addScopeRule(rows, rule);
        if (!outcome.success) return outcome;
        return { ...outcome, wider: findWidening(before, getIncludingRules(rows, rule.projectId)) };
      });
      // Comes after the write has finished, since the run reads the project's rules anew and must
      // find the added one among them.
      if (added.success) this.#followSearches(vault, added.rule);
      return added;
    });
  }

  removeScopeRule(
    vaultId: string,
    projectId: number,
    ruleId: number,
  ): Promise<Outcome<{ rule: ScopeRuleResponse }>> {
    return this.vaults.work(vaultId, "removeScopeRule", "Failed to remove scope rule", async (vault) => {
      // The deleted rule comes back as a whole, because its type decides whether the searches have
      // to run again.
      const removed = await vault.write((rows) => this.#scopeEngine.removeScopeRule(rows, projectId, ruleId));
      // Other searches may have found the same blocks, which are kept only once.
      if (removed.success) this.#followSearches(vault, removed.rule);
      return removed;
    });
  }

  /** What goes makes room for what comes: a target can't be included and excluded at once. */
  changeScope(
    vaultId: string,
    projectId: number,
    { added, removedRuleIds }: Pick<ChangeScopeRequest, "added" | "removedRuleIds">,
  ): Promise<Outcome<ChangedRules>> {
    return this.vaults.work(vaultId, "changeScope", "Failed to change the scope", async (vault) => {
      // The properties are evaluated in the order they are written, and that order matters. If
      // rule 3 excludes datastore 7 and the request swaps it for an including rule, adding first
      // would be refused as a contradiction. The widening comes last, so it sees the final rules.
      const changed = await vault.write((rows) => {
        const before = getIncludingRules(rows, projectId);
        return {
          removed: removedRuleIds.map((id) => ruleOf(this.#scopeEngine.removeScopeRule(rows, projectId, id))),
          added: added.map((rule) => ruleOf(this.#scopeEngine.addScopeRule(rows, { ...rule, projectId }))),
          wider: findWidening(before, getIncludingRules(rows, projectId)),
        };
      });
      // One saved search among the changes is enough, as a run covers those of the whole project.
      const search = [...changed.removed, ...changed.added].find(
        ({ ruleType }) => ruleType === "saved_search",
      );
      if (search) this.#followSearches(vault, search);
      return { success: true, ...changed };
    });
  }

  /**
   * An id that isn't among the project's rules changes no row and still counts as success. No
   * search is started, because the engine keeps the stored query of a saved search whatever the
   * new metadata says.
   */
  updateScopeRule(
    vaultId: string,
    projectId: number,
    ruleId: number,
    changes: ScopeRuleChanges,
  ): Promise<Outcome> {
    return this.vaults.work(vaultId, "updateScopeRule", "Failed to update scope rule", async (vault) => {
      await vault.write((rows) => this.#scopeEngine.updateScopeRule(rows, projectId, ruleId, changes));
      return { success: true };
    });
  }

  /** Never fails. */
  async materializeSavedSearches(vault: UserVault, projectId: number): Promise<void> {
    // Callers drop the promise or go through projects in a loop. Anything thrown here would be an
    // unhandled rejection for the former and would end the loop for the latter.
    try {
      const { materialized, failed } = await this.#scopeEngine.materializeSearchBlocks(
        vault,
        projectId,
        (search) => this.vaults.readInThread(vault, "savedSearchBlocks", search),
      );
      // The engine returns the targets that failed; the log gets just their number.
      const details = { projectId, materialized, failed: failed.length };
      this.logger.info("[ProjectService] Saved search materialization complete", details);
      // Also told when single searches have failed, but not when the run as a whole threw. An
      // error thrown by the listener ends up in the catch below.
      this.#hearOfSearches?.({ vaultId: vault.id, projectId });
    } catch (error) {
      this.logger.error("[ProjectService] materializeSavedSearches failed", { projectId, error });
    }
  }

  /** Has the saved searches of all projects find what the vault holds now. */
  async searchAnew(vaultId: string): Promise<void> {
    const vault = await this.vaults.find(vaultId);
    // DISTINCT gives a project with three saved searches one run instead of three, as each run
    // covers them all.
    const projects = vault?.connect().all<{ id: number }>(
      `SELECT DISTINCT project_id AS id FROM project_scope_rule
       WHERE rule_type = 'saved_search' AND action = 'include'`,
    );
    // One project after the other. Without a vault there are no projects either, so the body never
    // runs and the assertion on the vault holds.
    for (const { id } of projects ?? []) await this.materializeSavedSearches(vault!, id);
  }

  /** Whether the caller may name what a rule is about. For agents, a closed datastore isn't there. */
  async mayNameTarget(
    vaultId: string,
    { ruleType, targetId }: ProposedScopeRule,
    reader: ReadingScope,
  ): Promise<boolean> {
    // Just the datastore rules of agents need a lookup; people and rules of other types pass at
    // once.
    if (ruleType !== "datastore" || !reader.isForAi) return true;
    const vault = (await this.vaults.find(vaultId))?.connect();
    // The id is read back as a number, because the target is text and wouldn't match the numeric
    // ids in the set of hidden ones.
    const target = vault?.get<{ id: number }>("SELECT _id AS id FROM datastore WHERE _id = ?", targetId);
    // A closed datastore, one that doesn't exist and a vault that isn't found all give false, so
    // an agent can't tell them apart.
    return target !== undefined && !findHiddenDatastores(vault!.raw, reader).has(target.id);
  }

  /** For people who are asked about a rule. */
  async describeScopeTarget(vaultId: string, rule: ProposedScopeRule): Promise<string> {
    // A saved search is described by the query in its metadata, or by its target where there is
    // none. That needs no vault.
    if (rule.ruleType === "saved_search") return queryOf(rule) ?? rule.targetId;
    const vault = await this.vaults.find(vaultId);
    // Falls back to the bare target id if the vault isn't found or the target has no name there.
    return (vault && findTargetName(vault.connect(), rule)) ?? rule.targetId;
  }

  getScopeSummary(vaultId: string, projectId: number): Promise<Outcome<{ summary: ScopeSummary }>> {
    return this.vaults.work(vaultId, "getScopeSummary", "Failed to get scope summary", async (vault) => ({
      success: true,
      summary: await getScopeSummary(vault.connect(), projectId),
    }));
  }

  listCoveredEntries(vaultId: string, projectId: number): Promise<Outcome<CoveredEntries>> {
    const failure = "Failed to list what the project covers";
    return this.vaults.work(vaultId, "listCoveredEntries", failure, async (vault) => ({
      success: true,
      blockIds: await listCoveredEntries(vault.connect(), projectId),
    }));
  }

  listScopeRulesWithPreview(
    vaultId: string,
    projectId: number,
    filter: RulesToList = {},
    sampleLimit = DEFAULT_RULES_SAMPLE,
    runtimeDatastoreIds?: RuntimeDatastoreIds,
  ): Promise<ScopeRuleListing> {
    const nothing = { rules: [], preview: EMPTY_PREVIEW };
    // Takes an empty listing where other methods pass a failure message, and the result is no
    // outcome. A caller can't tell a failure from a project without rules by its shape.
    return this.vaults.read(vaultId, "listScopeRulesWithPreview", nothing, async (vault) => {
      const connection = vault.connect();
      const rules = this.#scopeEngine.listScopeRules(connection, projectId, filter, runtimeDatastoreIds);
      // Started but not yet awaited: the preview reads its ids and sample before its first wait,
      // directly after the rules were listed. An await between the two would let a change come in,
      // and the listing could then disagree with its sample.
      const preview = getResolvedMemberPreview(connection, projectId, sampleLimit, runtimeDatastoreIds);
      return { rules, preview: await preview };
    });
  }

  getProjectScopeManifestPreview(
    vaultId: string,
    projectId: number,
    sampleLimit = DEFAULT_MANIFEST_SAMPLE,
    runtimeDatastoreIds?: RuntimeDatastoreIds,
  ): Promise<ScopeManifestPreview> {
    return this.vaults.read(vaultId, "getProjectScopeManifestPreview", EMPTY_PREVIEW, (vault) =>
      getProjectScopeManifestPreview(vault.connect(), projectId, sampleLimit, runtimeDatastoreIds),
    );
  }

  /** The threads are the active ones of the project's agent. */
  async detectScopeWideningImpact(
    vaultId: string,
    projectId: number,
    rule: RuleTrial,
    threads: readonly ThreadWithScope[],
  ): Promise<DetectScopeWideningResponse> {
    // Handed over as a function, which leaves it to the detection whether and when the vault is
    // looked up. A vault that isn't found is logged and passed on as undefined.
    const openVault = async () => {
      const vault = await this.vaults.find(vaultId);
      if (!vault) {
        const message = "detectScopeWideningImpact: db not available, defaulting to wouldWiden=false";
        this.logger.warn(`[ProjectService] ${message}`);
      }
      return vault;
    };
    try {
      // The await is needed: returning the bare promise would let a rejection bypass the catch and
      // its log entry.
      return await detectScopeWidening(this.#scopeEngine, { projectId, rule, threads, openVault });
    } catch (error) {
      this.logger.error("[ProjectService] detectScopeWideningImpact failed", { projectId, error });
      // The caller gets the error itself, not a refusal, and has to handle the rejection.
      throw error;
    }
  }

  /** Nobody waits for it. */
  #followSearches(vault: UserVault, { ruleType, projectId }: ScopeRuleResponse): void {
    // The promise can be dropped because materializeSavedSearches catches its own errors. Rules of
    // other types have no found blocks to refresh.
    if (ruleType === "saved_search") void this.materializeSavedSearches(vault, projectId);
  }
}

/** All of the new rules, and what others include that was kept out before. */
function findWidening(before: readonly IncludingRule[], after: readonly IncludingRule[]): WiderScope {
  // Suppose rule 1 covered datastores 3 and 4, and an exclusion of 5 goes: rule 1 now lists 3, 4
  // and 5, so the result is no rule ids and datastore 5. If a new rule 2 covers 4, the result is
  // rule 2 and datastore 4, although 4 was covered before.
  const covered = new Set(before.flatMap(({ datastoreIds }) => datastoreIds));
  const isNew = ({ id }: IncludingRule) => !before.some((rule) => rule.id === id);
  // A datastore that two new rules cover appears twice in the list.
  return {
    ruleIds: after.filter(isNew).map(({ id }) => id),
    datastoreIds: after.flatMap((rule) =>
      isNew(rule) ? rule.datastoreIds : rule.datastoreIds.filter((id) => !covered.has(id)),
    ),
  };
}

/** A refusal undoes the transaction in which it happens. */
function ruleOf(outcome: Outcome<{ rule: ScopeRuleResponse }>): ScopeRuleResponse {
  // Returning the refusal would let the write finish with the changes made before it; throwing
  // abandons them together.
  if (!outcome.success) throw new Error(outcome.error);
  return outcome.rule;
}
