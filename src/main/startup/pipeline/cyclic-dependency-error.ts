export class CyclicDependencyError extends Error {
  override readonly name = "CyclicDependencyError";
  /** The ids along the cycle; the first one also ends it. */
  readonly cycle: readonly string[];

  constructor(cycle: readonly string[]) {
    super(`Cyclic dependency detected: ${cycle.join(" -> ")}`);
    this.cycle = cycle;
  }
}
