/*
 * Declares the read-only object that the runner passes unchanged to the `run` of each step.
 */
import type { ShellApplication } from "../../../shell/api/application.ts";
import type { DIContainer } from "../../core/container/di-container.ts";
import type { OperationTimer } from "../../core/events/operation-timer.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { StepLifecycle } from "./step-lifecycle.ts";

/** What every start-up step is given. */
export interface StartupContext {
  readonly app: ShellApplication;
  readonly container: DIContainer;
  readonly logger: NamedLogger;
  readonly perfLogger: OperationTimer;
  /**
   * The runner uses it too, to emit the events of the steps.
   */
  readonly lifecycle: StepLifecycle;
}
