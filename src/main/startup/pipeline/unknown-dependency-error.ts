/**
 * An error that carries the ids of a step and of its unknown dependency as fields, so a catcher
 * needn't parse the message.
 */
export class UnknownDependencyError extends Error {
  override readonly name = "UnknownDependencyError";
  readonly stepId: string;
  readonly unknownDependency: string;

  constructor(stepId: string, unknownDependency: string) {
    super(`Step "${stepId}" depends on unknown step "${unknownDependency}"`);
    this.stepId = stepId;
    this.unknownDependency = unknownDependency;
  }
}
