/*
 * Reads active projects, two categories of remembered records and the vault's label side by side,
 * and joins them into one context. Next to it go a list with one owner per fact, counts by kind
 * and the names of the collectors that failed. Each read catches its own errors, so a broken
 * source costs its own facts and no others. Between calls nothing is kept but the parts and
 * options.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { ProjectService } from "../../../../projects/project-service.ts";
import { READS_FOR_AI } from "../../../../reading-scope/reading-scope.ts";
import type { DurableMemoryStore } from "../../records/durable-memory-store.ts";
import type { MemoryRecord } from "../../records/memory-record.ts";
import type { ContextOwner } from "../../scope/find-owner-boundary-violations.ts";
import type { DerivedFactCounts } from "../receipt/slot-input.ts";
import type {
  ActiveProject,
  DerivedContext,
  DerivedContextRequest,
  IDerivedContextProvider,
} from "./derived-context.ts";

/**
 * Names a source in `backendErrors`. The vault's label has no name here: if its resolver fails,
 * that is only logged.
 */
type Collector = "active-projects" | "preferences" | "project-memory";

export interface DerivedAggregation {
  readonly context: DerivedContext;
  /** Where each of the facts comes from: those of projects first. */
  readonly owners: readonly ContextOwner[];
  /**
   * `preferences` includes the records of project memory.
   */
  readonly factCounts: DerivedFactCounts;
  readonly vaultLabel: string | null;
  readonly activeProjectId: string | null;
  /** What could not be read. */
  readonly backendErrors: readonly Collector[];
}

export interface DerivedContextOptions {
  readonly topKProjects: number;
  /** Of each category of what is remembered. */
  readonly topKPreferences: number;
  /** From 0 to 1: what is less certain is left out. */
  readonly preferenceMinConfidence: number;
  /**
   * May answer at once or later. An empty answer counts as no label.
   */
  readonly vaultLabelResolver?: (vaultId: string) => Promise<string | undefined> | string | undefined;
}

export interface DerivedContextParts {
  readonly projectService: Pick<ProjectService, "listProjects">;
  readonly durableMemoryStore: Pick<DurableMemoryStore, "query">;
  readonly options?: Partial<DerivedContextOptions>;
}

/**
 * Tells "nothing found" from "could not be read": both have no facts, but the second has an error.
 */
interface Collected<Fact> {
  readonly facts: readonly Fact[];
  readonly errors: readonly Collector[];
}

const DEFAULT_OPTIONS = { topKProjects: 5, topKPreferences: 10, preferenceMinConfidence: 0.6 };

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.derived");

/** Gathers the user's latest projects and what the assistant remembers of their preferences. */
export class DerivedContextProvider implements IDerivedContextProvider {
  readonly #parts: DerivedContextParts;
  readonly #options: DerivedContextOptions;

  constructor(parts: DerivedContextParts) {
    this.#parts = parts;
    // An option that is passed as `undefined` also replaces its default; leave it out to keep the
    // default.
    this.#options = { ...DEFAULT_OPTIONS, ...parts.options };
  }

  async getRelevantContext(request: DerivedContextRequest): Promise<DerivedContext> {
    // Owners, counts and errors are dropped here, so a caller who has to notice a failed read
    // needs `aggregate`.
    return (await this.aggregate(request)).context;
  }

  /** Everything is read anew each time. */
  async refresh(): Promise<void> {}

  /** Never fails: what can't be read is missing. */
  async aggregate({ vaultId, scopeParams }: DerivedContextRequest): Promise<DerivedAggregation> {
    // `Promise.all` rejects as soon as one promise does. It can be used here because all four
    // methods catch their errors; a new one has to do the same, or its failure would lose the
    // facts of the others.
    const [projects, preferences, projectMemory, vaultLabel] = await Promise.all([
      this.#collectActiveProjects(vaultId),
      this.#collectMemoryRecords(vaultId, "preference", "preferences"),
      this.#collectMemoryRecords(vaultId, "project", "project-memory"),
      this.#resolveVaultLabel(vaultId),
    ]);
    // Facts that belong to the vault and to no project. Only their number matters below, where
    // each becomes an owner without `projectId`. With 2 projects, 3 preferences, 1 record of
    // project memory and a label there are 2 + 5 = 7 owners, the same as the sum of `factCounts`,
    // 2 + 4 + 1.
    const others = [...preferences.facts, ...projectMemory.facts, ...(vaultLabel ? [vaultLabel] : [])];
    // The project of the scope takes precedence as the active one, then the project edited last,
    // and without either it is null.
    const { projectId } = scopeParams;
    // The label serves as `currentTask`. Records of project memory show up in the owners and
    // counts, but their content isn't part of the context.
    return {
      context: {
        activeProjects: projects.facts,
        relevantPeople: [],
        recentActivity: [],
        userPreferences: { domainPreferences: toDomainPreferences(preferences.facts) },
        operationalState: { currentTask: vaultLabel, pendingCommitments: [], activeConstraints: [] },
      },
      owners: [
        ...projects.facts.map(({ id }) => ({ vaultId, projectId: id })),
        ...others.map(() => ({ vaultId })),
      ],
      factCounts: {
        projects: projects.facts.length,
        preferences: preferences.facts.length + projectMemory.facts.length,
        vaultLabels: vaultLabel ? 1 : 0,
      },
      vaultLabel,
      activeProjectId: projectId ? String(projectId) : (projects.facts[0]?.id ?? null),
      backendErrors: [...projects.errors, ...preferences.errors, ...projectMemory.errors],
    };
  }

  async #collectActiveProjects(vaultId: string): Promise<Collected<ActiveProject>> {
    try {
      const active = { status: "active" } as const;
      const { projects } = await this.#parts.projectService.listProjects(vaultId, active, READS_FOR_AI);
      // Sorting has to come before the cut, or it would keep whatever the service lists first.
      // Edited times of 10, 30 and 20 with room for two leave 30 and 20. `toSorted` doesn't change
      // the service's own array.
      const latest = projects
        .toSorted((one, other) => other.editedTime - one.editedTime)
        .slice(0, this.#options.topKProjects);
      // `toISOString` throws on an invalid time. That ends in the `catch` below, so a single such
      // project among the latest leaves the list empty.
      const facts = latest.map(({ _id, name, description, editedTime }) => ({
        id: String(_id),
        name,
        summary: description ?? "",
        lastActivity: new Date(editedTime).toISOString(),
      }));
      return { facts, errors: [] };
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      logger.warn("Active-project collection failed; degrading to empty", details);
      return { facts: [], errors: ["active-projects"] };
    }
  }

  /**
   * The store gets the least confidence as part of the query, while the number is cut here, in the
   * order in which the store answers. The limit holds per call, so with the default of 10 the two
   * categories give up to 20 records.
   */
  async #collectMemoryRecords(
    vaultId: string,
    category: string,
    label: Collector,
  ): Promise<Collected<MemoryRecord>> {
    const { preferenceMinConfidence: minConfidence, topKPreferences } = this.#options;
    try {
      const records = await this.#parts.durableMemoryStore.query({ vaultId, category, minConfidence });
      return { facts: records.slice(0, topKPreferences), errors: [] };
    } catch (error) {
      logger.warn(`${label} collection failed; degrading to empty`, { vaultId, error: messageOf(error) });
      return { facts: [], errors: [label] };
    }
  }

  async #resolveVaultLabel(vaultId: string): Promise<string | null> {
    try {
      // `||` rather than `??`, so that an empty label becomes null too, as does a missing
      // resolver. The `await` keeps a rejection within the `try`.
      return (await this.#options.vaultLabelResolver?.(vaultId)) || null;
    } catch (error) {
      const details = { vaultId, error: messageOf(error) };
      logger.warn("Vault-label resolver failed; degrading to null", details);
      return null;
    }
  }
}

/**
 * The content is the key, so of two records with the same content the later one wins, and there
 * can be fewer entries than records. A record without structured details is described by its
 * confidence: "About tone" becomes `{ "About tone": { confidence: 1 } }`.
 */
function toDomainPreferences(records: readonly MemoryRecord[]): Record<string, unknown> {
  return Object.fromEntries(
    records.map(({ content, structured, confidence }) => [content, structured ?? { confidence }]),
  );
}
