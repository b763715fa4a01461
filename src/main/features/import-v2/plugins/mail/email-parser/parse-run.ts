/*
 * Keeps the state of one parse: the tree as it stands, the patterns and metadata that plugins
 * write to, and the names and problems noted on the way. The plugins share one list of patterns
 * and one metadata object through their contexts. At the end the tree is measured, and the figures
 * are joined with what the plugins wrote. The result holds the same lists of names and problems,
 * not copies, so nothing should be added to them afterwards.
 */
import { getHeapStatistics } from "node:v8";
import type { Root } from "hast";
import { assessQuality } from "./assess-quality.ts";
import { detectClient } from "./detect-client.ts";
import type { EmailMetadata, EmailPattern } from "./email-metadata.ts";
import type { EmailPluginContext } from "./email-parser-plugin.ts";
import { measureContent } from "./measure-content.ts";
import type { ParsedEmail } from "./parsed-email.ts";

/** What the plugins make of one mail. */
export class ParseRun {
  readonly #startedAt = performance.now();
  readonly #patterns: EmailPattern[] = [];
  readonly #metadata: EmailMetadata;
  readonly #executed: string[] = [];
  readonly warnings: string[] = [];
  readonly errors: string[] = [];
  /**
   * Can be set anew, as a transform may give back a copy. The tree that stands here at the end is
   * the one measured and returned.
   */
  tree: Root;

  /**
   * The client is told from the tree as it came, before a plugin can change it. The empty objects
   * are filled in at the end.
   */
  constructor(tree: Root) {
    this.tree = tree;
    this.#metadata = {
      patterns: [],
      context: {
        conversationDepth: 0,
        isReply: false,
        isForward: false,
        hasAttachments: false,
        clientInfo: { client: detectClient(tree) },
        securityFlags: {},
        processingFlags: {},
      },
      processingInfo: {},
      contentMetrics: {},
      qualityMetrics: {},
    };
  }

  /**
   * Each context is new, but the list and the metadata in it are the same, so a plugin sees what
   * earlier ones wrote. Patterns have to be pushed into this list, for no other is read at the
   * end.
   */
  createContext(): EmailPluginContext {
    return { patterns: this.#patterns, metadata: this.#metadata };
  }

  /** Also of a plugin that then fails. */
  noteExecution(pluginName: string): void {
    this.#executed.push(pluginName);
  }

  finish(): ParsedEmail {
    const { warnings, errors } = this;
    const milliseconds = performance.now() - this.#startedAt;
    // Covers the whole V8 isolate at this moment, not this mail alone.
    const heapBytes = getHeapStatistics().used_heap_size;
    const measured = measureContent(this.tree, this);
    // The order of the spreads matters: measured figures replace those that a plugin may have
    // written under the same names.
    return {
      ast: this.tree,
      metadata: {
        ...this.#metadata,
        ...measured,
        patterns: this.#patterns.filter(isWellFormed),
        processingInfo: {
          pluginsExecuted: this.#executed,
          processingTime: milliseconds,
          memoryUsed: heapBytes,
          warnings,
          errors,
        },
      },
      processingInfo: {
        totalTime: milliseconds,
        pluginExecutionOrder: this.#executed,
        memoryPeak: heapBytes,
        cacheHits: 0,
        warnings,
        errors,
      },
      qualityAssessment: assessQuality(measured, this),
    };
  }
}

/** Plugins from elsewhere may have added anything. */
function isWellFormed(pattern: Partial<EmailPattern> | undefined): boolean {
  // A confidence of 0 and an empty content pass, but an empty type doesn't.
  return (
    Boolean(pattern?.type) &&
    typeof pattern?.confidence === "number" &&
    typeof pattern.content === "string" &&
    typeof pattern.location?.start === "number" &&
    typeof pattern.location.end === "number"
  );
}
