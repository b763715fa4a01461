/*
 * Turns a list of steps and their dependencies into levels that can run one after the other. The
 * constructor rejects dependencies on unknown steps, and getExecutionLevels relies on that: when
 * no remaining step can run, a circle is the sole explanation left. The graph doesn't change after
 * construction, and levels are computed anew on each request.
 */
import { CyclicDependencyError } from "./cyclic-dependency-error.ts";
import { UnknownDependencyError } from "./unknown-dependency-error.ts";

export interface DependencyEntry {
  readonly id: string;
  readonly dependsOn: readonly string[];
}

/** Steps that need nothing of each other. */
export interface ExecutionLevel {
  readonly level: number;
  readonly stepIds: readonly string[];
  /** Whether there is more than one step. */
  readonly parallel: boolean;
}

/** Orders steps by what they depend on. */
export class DependencyGraph {
  readonly #dependencies: ReadonlyMap<string, ReadonlySet<string>>;

  constructor(entries: readonly DependencyEntry[]) {
    // If an id occurs twice, the later entry replaces the earlier one; repeated dependencies
    // collapse in the set.
    this.#dependencies = new Map(entries.map(({ id, dependsOn }) => [id, new Set(dependsOn)]));
    for (const [id, dependencies] of this.#dependencies) {
      const unknown = [...dependencies].find((dependency) => !this.#dependencies.has(dependency));
      if (unknown !== undefined) throw new UnknownDependencyError(id, unknown);
    }
  }

  /** Each level needs only earlier ones. */
  getExecutionLevels(): ExecutionLevel[] {
    const levels: ExecutionLevel[] = [];
    const placed = new Set<string>();
    const remaining = new Set(this.#dependencies.keys());
    while (remaining.size > 0) {
      // The set of placed steps grows only after this filter is done, so no step can share a level
      // with one that it needs. Sorting makes the order independent of that of the entries.
      const stepIds = [...remaining].filter((id) => this.canRun(id, placed)).sort();
      if (stepIds.length === 0) throw new CyclicDependencyError(this.#findCycle(remaining));
      levels.push({ level: levels.length, stepIds, parallel: stepIds.length > 1 });
      for (const id of stepIds) {
        placed.add(id);
        remaining.delete(id);
      }
    }
    return levels;
  }

  getExecutionOrder(): string[] {
    return this.getExecutionLevels().flatMap(({ stepIds }) => stepIds);
  }

  canRun(stepId: string, completed: ReadonlySet<string>): boolean {
    return this.getDependencies(stepId).every((id) => completed.has(id));
  }

  getDependencies(stepId: string): string[] {
    return [...(this.#dependencies.get(stepId) ?? [])];
  }

  getDependents(stepId: string): string[] {
    return this.getAllStepIds().filter((id) => this.#dependencies.get(id)?.has(stepId));
  }

  getAllStepIds(): string[] {
    return [...this.#dependencies.keys()];
  }

  getCriticalPathLength(): number {
    return this.getExecutionLevels().length;
  }

  /** How many steps could run at once on average. */
  getParallelismFactor(): number {
    // Six steps in five levels give 1.2. Without steps, 0 / 0 is NaN, which is falsy and becomes
    // 1.
    return this.#dependencies.size / this.getCriticalPathLength() || 1;
  }

  // Each remaining step waits for another remaining one, so following them must lead in a circle.
  #findCycle(remaining: ReadonlySet<string>): string[] {
    const path: string[] = [];
    let [next] = remaining;
    while (next !== undefined && !path.includes(next)) {
      path.push(next);
      next = this.getDependencies(next).find((id) => remaining.has(id));
    }
    // The walk may have begun outside the circle. With the path entry, x, y and x coming next, the
    // slice drops "entry" and the result is x, y, x.
    return next === undefined ? path : [...path.slice(path.indexOf(next)), next];
  }
}
