import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";

/** A fixed sequence of steps that an agent can have done. */
export interface Workflow {
  readonly id: string;
  readonly steps: readonly unknown[];
  /** Tells its progress as it goes. */
  execute(input: unknown, context: unknown): AsyncIterable<unknown>;
}

/** The workflows by their ids, in the order in which they were first registered. */
export class WorkflowRegistry {
  readonly #logger = OTelLoggerFactory.getLogger("kestrune.agent.registry.workflow-registry");
  readonly #workflows = new Map<string, Workflow>();

  get size(): number {
    return this.#workflows.size;
  }

  register(id: string, workflow: Workflow): void {
    if (this.has(id)) this.#logger.warn("Pipeline already registered, overwriting", { pipelineId: id });
    this.#workflows.set(id, workflow);
  }

  registerAll(workflows: Readonly<Record<string, Workflow>>): void {
    for (const [id, workflow] of Object.entries(workflows)) this.register(id, workflow);
  }

  get(id: string): Workflow | undefined {
    return this.#workflows.get(id);
  }

  /** Leaves out those that nobody has registered. */
  resolve(ids: readonly string[]): Record<string, Workflow> {
    const found: [string, Workflow][] = [];
    for (const id of ids) {
      const workflow = this.get(id);
      if (workflow) found.push([id, workflow]);
      else this.#logger.warn("Pipeline not found", { pipelineId: id });
    }
    return Object.fromEntries(found);
  }

  has(id: string): boolean {
    return this.#workflows.has(id);
  }

  list(): string[] {
    return [...this.#workflows.keys()];
  }

  clear(): void {
    this.#workflows.clear();
  }
}
