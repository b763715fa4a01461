/*
 * Holds the diagnostics and turns each change of state into an event and a log entry. A failure is
 * first built from the current diagnostics, with hidden texts replaced, and then stored by the
 * transition to "failed". The runtime also writes the diagnostics and the hidden texts directly,
 * and must do so before anything that depends on them can fail.
 */
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type {
  ManagedRuntimeDiagnostics,
  ManagedRuntimeEvent,
  ManagedRuntimeFailure,
  ManagedRuntimeState,
} from "./managed-runtime-diagnostics.ts";
import { type Replacements, replaceHiddenTexts } from "./replace-hidden-texts.ts";

/**
 * The journal fills in the omitted fields itself from its diagnostics.
 */
export type FailureFields = Omit<ManagedRuntimeFailure, "artifactId" | "modelId" | "lifecycleState">;

/** Keeps what the server's state is and how it came about, and tells others of every change. */
export class ManagedRuntimeJournal {
  /**
   * Replaced as a whole and not changed in place, so a result handed out earlier keeps showing its
   * own moment.
   */
  diagnostics: ManagedRuntimeDiagnostics = { state: "idle" };
  /** What the latest server knows and nobody must read here. */
  hiddenTexts: Replacements = [];
  readonly now: () => number;
  readonly #logger: NamedLogger;
  readonly #emitEvent: (event: ManagedRuntimeEvent) => void;

  constructor(now: () => number, logger: NamedLogger, emitEvent: (event: ManagedRuntimeEvent) => void) {
    this.now = now;
    this.#logger = logger;
    this.#emitEvent = emitEvent;
  }

  get state(): ManagedRuntimeState {
    return this.diagnostics.state;
  }

  transition(to: ManagedRuntimeState, reason: string, failure?: ManagedRuntimeFailure): void {
    const from = this.state;
    const transition = { from, to, reason, at: this.now(), ...(failure && { failure }) };
    // The new state is stored before the event goes out, so a listener that asks for the
    // diagnostics sees it. Without a failure the last one is carried over.
    this.diagnostics = { ...this.diagnostics, state: to, ...(failure && { lastFailure: failure }) };
    this.#emitEvent({ type: "managed-runtime:lifecycle-transition", transition });
    this.#logger.info("managed llama-server lifecycle transition", {
      from,
      to,
      reason,
      failureReason: failure?.reason,
    });
  }

  createFailure(fields: FailureFields): ManagedRuntimeFailure {
    const { artifact, resourcePolicy, state } = this.diagnostics;
    const { message, cause } = fields;
    // The masked message and cause must follow the spread, or the original texts would win.
    return {
      ...fields,
      message: replaceHiddenTexts(message, this.hiddenTexts),
      cause: cause && replaceHiddenTexts(cause, this.hiddenTexts),
      artifactId: artifact?.artifactId,
      modelId: resourcePolicy?.selectedModelId,
      lifecycleState: state,
    };
  }

  fail(transitionReason: string, fields: FailureFields): ManagedRuntimeFailure {
    // The failure is made before the transition, so its lifecycleState is the state it struck in,
    // such as "stopping", and not "failed".
    const failure = this.createFailure(fields);
    this.transition("failed", transitionReason, failure);
    return failure;
  }

  noteProcess(details: ManagedRuntimeDiagnostics["process"]): void {
    // New details are merged: { pid: 12 } followed by { exitCode: 7 } keeps both.
    this.diagnostics = { ...this.diagnostics, process: { ...this.diagnostics.process, ...details } };
  }

  /**
   * The chunk is passed on as it comes, so secrets must be replaced before it gets here.
   */
  noteOutput(stream: "stdout" | "stderr", chunk: string): void {
    this.#emitEvent({ type: `managed-runtime:${stream}`, chunk });
    if (stream === "stdout") this.#logger.debug("managed llama-server stdout", { chunk });
    else this.#logger.warn("managed llama-server stderr", { chunk });
  }
}
