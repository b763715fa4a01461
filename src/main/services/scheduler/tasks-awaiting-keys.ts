import type { ScheduledTaskConfig } from "./scheduled-task-config.ts";
import type { EndedRun } from "./task-executions.ts";

/** Knows the tasks that need one of the user's keys, and when those can be read. */
export interface KeyCheck {
  /** Whether the user would have to unlock something before the task could do its work. */
  readonly isLocked: (task: ScheduledTaskConfig) => Promise<boolean>;
  /** Settles as soon as keys can be read, which may be never. */
  readonly whenUnlocked: () => Promise<void>;
}

/** Gives nothing where the task did not have to run any more. */
type LateRun = Promise<EndedRun | undefined>;

/** Tasks whose time came while the keys that they need were locked. Each runs once when those can be read. */
export class TasksAwaitingKeys {
  /** Without it, no task waits. */
  check: KeyCheck | undefined;
  readonly #run: (taskId: string) => LateRun;
  readonly #taskIds = new Set<string>();
  /** The runs that were made up for, until their end. */
  readonly #runs = new Map<string, LateRun>();

  constructor(run: (taskId: string) => LateRun) {
    this.#run = run;
  }

  get taskIds(): readonly string[] {
    return [...this.#taskIds];
  }

  /** Whether the task is not to run now: it has to wait, or the run for which it had waited goes on. */
  async add(task: ScheduledTaskConfig): Promise<boolean> {
    const { check } = this;
    // Where nobody can tell, the run itself does.
    if (!check || !(await check.isLocked(task).catch(() => false))) {
      this.#taskIds.delete(task.id);
      return this.#runs.has(task.id);
    }
    const isFirst = this.#taskIds.size === 0;
    this.#taskIds.add(task.id);
    if (isFirst) void check.whenUnlocked().then(() => this.#release());
    return true;
  }

  clear(): void {
    this.#taskIds.clear();
  }

  /** The run for which the task had waited, while it goes on. */
  runOf(taskId: string): LateRun | undefined {
    return this.#runs.get(taskId);
  }

  #release(): void {
    const taskIds = this.taskIds;
    this.#taskIds.clear();
    for (const taskId of taskIds) {
      const run = this.#run(taskId).finally(() => this.#runs.delete(taskId));
      this.#runs.set(taskId, run);
    }
  }
}
