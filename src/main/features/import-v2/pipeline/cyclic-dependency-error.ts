/** Stages wait for each other, so none of them could ever run. */
export class CyclicDependencyError extends Error {
  override readonly name = "CyclicDependencyError";
  /** Names of stages; it begins and ends with the same one. */
  readonly cycle: readonly string[];

  constructor(cycle: readonly string[]) {
    super(`Cyclic dependency detected in stages: ${cycle.join(" -> ")}`);
    this.cycle = cycle;
  }
}
