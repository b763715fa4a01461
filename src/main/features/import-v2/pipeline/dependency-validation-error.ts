/** A stage can't run, because earlier stages have not left what it needs. */
export class DependencyValidationError extends Error {
  override readonly name = "DependencyValidationError";
  readonly stage: string;
  readonly missingTables: readonly string[];
  readonly missingMetadata: readonly string[];

  constructor(stage: string, missingTables: readonly string[], missingMetadata: readonly string[]) {
    // An empty list adds no part. With `new_state` and `readPlace` missing, the message ends in
    // "missing tables: new_state; missing metadata: readPlace".
    const parts = [
      ...(missingTables.length > 0 ? [`missing tables: ${missingTables.join(", ")}`] : []),
      ...(missingMetadata.length > 0 ? [`missing metadata: ${missingMetadata.join(", ")}`] : []),
    ];
    super(`Stage '${stage}' has unmet dependencies: ${parts.join("; ")}`);
    // Kept beside the message, so that a caller gets at the names without taking the text apart.
    this.stage = stage;
    this.missingTables = missingTables;
    this.missingMetadata = missingMetadata;
  }
}
