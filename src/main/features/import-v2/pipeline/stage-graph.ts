import type { ContextPipelineStage } from "./context-pipeline-stage.ts";
import { CyclicDependencyError } from "./cyclic-dependency-error.ts";

type StageDeclaration = Pick<ContextPipelineStage, "name" | "requiresTables" | "requiresMetadata"> &
  Partial<Pick<ContextPipelineStage, "providesTable" | "providesMetadata">>;

/** Which stages wait for which others, as they declare it. */
export class StageGraph<Stage extends StageDeclaration = ContextPipelineStage> {
  readonly #stages: readonly Stage[];
  readonly #dependents: ReadonlyMap<Stage, Stage[]>;
  /** For how many stages each one waits. */
  readonly #inDegrees: ReadonlyMap<Stage, number>;

  constructor(stages: readonly Stage[]) {
    const dependents = new Map(stages.map((stage) => [stage, [] as Stage[]]));
    const inDegrees = new Map(stages.map((stage) => [stage, 0]));
    const metadataProviders = new Map(stages.map((stage) => [stage.providesMetadata, stage]));
    const tableProviders = new Map(stages.map((stage) => [stage.providesTable, stage]));
    for (const stage of stages) {
      const providers = [
        ...stage.requiresMetadata.map((key) => metadataProviders.get(key)),
        ...stage.requiresTables.map((table) => tableProviders.get(table)),
      ];
      for (const provider of new Set(providers)) {
        if (!provider || provider === stage) continue;
        dependents.get(provider)!.push(stage);
        inDegrees.set(stage, inDegrees.get(stage)! + 1);
      }
    }
    this.#stages = stages;
    this.#dependents = dependents;
    this.#inDegrees = inDegrees;
  }

  /** Each stage after those that it waits for; else they keep their order. */
  sort(): Stage[] {
    const waiting = new Map(this.#inDegrees);
    const sorted = this.#stages.filter((stage) => waiting.get(stage) === 0);
    // The list grows while it is walked.
    for (const stage of sorted) sorted.push(...this.#release(stage, waiting));
    if (sorted.length < this.#stages.length) {
      const stuck = this.#stages.filter((stage) => waiting.get(stage)! > 0);
      throw new CyclicDependencyError(this.#findCycle(stuck).map(({ name }) => name));
    }
    return sorted;
  }

  /** Stages of one group don't wait for each other. */
  group(): Stage[][] {
    const waiting = new Map(this.#inDegrees);
    const groups: Stage[][] = [];
    let group = this.#stages.filter((stage) => waiting.get(stage) === 0);
    while (group.length > 0) {
      groups.push(group);
      const released = new Set(group.flatMap((stage) => this.#release(stage, waiting)));
      group = this.#stages.filter((stage) => released.has(stage));
    }
    return groups;
  }

  #release(stage: Stage, waiting: Map<Stage, number>): Stage[] {
    return this.#dependents.get(stage)!.filter((dependent) => {
      const left = waiting.get(dependent)! - 1;
      waiting.set(dependent, left);
      return left === 0;
    });
  }

  #findCycle(candidates: readonly Stage[]): readonly Stage[] {
    const visited = new Set<Stage>();
    const search = (stage: Stage, path: readonly Stage[]): Stage[] | undefined => {
      const start = path.indexOf(stage);
      if (start >= 0) return [...path.slice(start), stage];
      if (visited.has(stage)) return undefined;
      visited.add(stage);
      for (const next of this.#dependents.get(stage)!) {
        const cycle = candidates.includes(next) ? search(next, [...path, stage]) : undefined;
        if (cycle) return cycle;
      }
      return undefined;
    };
    for (const candidate of candidates) {
      const cycle = search(candidate, []);
      if (cycle) return cycle;
    }
    return candidates;
  }
}
