/*
 * Checks the HTML of a mail, parses it into a tree and passes that through the plugins one after
 * the other, each working on what the last successful one returned. A `ParseRun` holds the tree,
 * warnings and errors of a single mail, while the parser holds only its configuration and the
 * sorted plugins. When a plugin fails, its policy in the configuration decides whether the run
 * goes on. Both ways of processing report failures in the outcome instead of throwing them.
 */
import type { Root } from "hast";
import { z } from "zod";
import { messageOf } from "../../../../../libs/message-of.ts";
import {
  type EmailParserConfig,
  type EmailParserConfigInput,
  EmailParserConfigSchema,
} from "./email-parser-config.ts";
import { EmailParserError } from "./email-parser-error.ts";
import type { EmailParserPlugin } from "./email-parser-plugin.ts";
import { ParseRun } from "./parse-run.ts";
import type { EmailParseOutcome } from "./parsed-email.ts";
import { safeValidate, type ValidationOptions, type ValidationOutcome } from "./safe-validate.ts";
import { parseHtml } from "./tree/parse-html.ts";

/**
 * Counts characters, so HTML of nothing but spaces passes.
 */
const HtmlInput = z.string().min(1, "The HTML is empty").describe("HTML of at least one character");

/**
 * Turns the HTML body of a mail into a tree, which its plugins clean, catalogue and write out. It keeps nothing of a
 * mail, so that one parser serves a whole import.
 */
export class EmailParser {
  readonly #config: EmailParserConfig;
  /**
   * Replaced by `use` and not changed in place, so a clone can share the array and a run under way
   * keeps the plugins it began with.
   */
  #plugins: readonly EmailParserPlugin[] = [];

  constructor(config: EmailParserConfigInput = {}) {
    const result = safeValidate(EmailParserConfigSchema, config);
    if (!result.success) {
      throw new Error(`Invalid EmailParser configuration: ${result.error.message}`, { cause: result.error });
    }
    this.#config = result.data;
  }

  use(plugin: EmailParserPlugin): this;
  use<Options extends unknown[]>(
    factory: (...options: Options) => EmailParserPlugin,
    ...options: Options
  ): this;
  use<Options extends unknown[]>(
    plugin: EmailParserPlugin | ((...options: Options) => EmailParserPlugin),
    ...options: Options
  ): this {
    const added = typeof plugin === "function" ? plugin(...options) : plugin;
    // Higher priorities run first, and a plugin without one counts as 0. The sort is stable, so
    // equals keep the order in which they were added: priorities 0, 10 and none run as 10, 0,
    // none.
    this.#plugins = [...this.#plugins, added].sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
    return this;
  }

  async process(html: string): Promise<EmailParseOutcome> {
    try {
      const run = this.#begin(html);
      const context = run.createContext();
      for (const plugin of this.#plugins) {
        run.noteExecution(plugin.name);
        try {
          // Assigned only after success. A plugin that fails leaves the former tree to the next
          // one, along with whatever it had already changed inside it.
          run.tree = await plugin.transform(run.tree, context);
        } catch (error) {
          this.#handleFailure(plugin, error, run);
        }
      }
      return { success: true, data: run.finish() };
    } catch (error) {
      return { success: false, error: toParserError(error) };
    }
  }

  /** The same without waiting. A plugin that has to be waited for fails. */
  processSync(html: string): EmailParseOutcome {
    try {
      const run = this.#begin(html);
      for (const plugin of this.#plugins) {
        run.noteExecution(plugin.name);
        try {
          run.tree = transformAtOnce(plugin, run);
        } catch (error) {
          this.#handleFailure(plugin, error, run);
        }
      }
      return { success: true, data: run.finish() };
    } catch (error) {
      // Unlike in `process`, an `EmailParserError` is wrapped as well, so the error of a plugin
      // has to be looked for in `originalError`.
      const failure = new EmailParserError("processing_error", messageOf(error), { originalError: error });
      return { success: false, error: failure };
    }
  }

  getConfig(): EmailParserConfig {
    // A shallow copy: objects within it, such as `plugins`, are still those of the parser.
    return { ...this.#config };
  }

  clone(): EmailParser {
    // The plugin objects are shared, but a later `use` on either parser doesn't reach the other.
    const parser = new EmailParser(this.#config);
    parser.#plugins = this.#plugins;
    return parser;
  }

  safeValidate<Schema extends z.ZodType>(
    schema: Schema,
    value: unknown,
    options?: ValidationOptions,
  ): ValidationOutcome<z.infer<Schema>> {
    return safeValidate(schema, value, options);
  }

  #begin(html: string): ParseRun {
    const context = { operation: "html-input-validation", path: ["html"] };
    const input = safeValidate(HtmlInput, html, { context });
    // Thrown for the callers, which turn it into a failed outcome.
    if (!input.success) throw input.error;
    return new ParseRun(parseHtml(input.data));
  }

  #handleFailure({ name }: EmailParserPlugin, failure: unknown, run: ParseRun): void {
    const error = new EmailParserError("plugin_error", `Plugin execution failed: ${messageOf(failure)}`, {
      plugin: name,
      originalError: failure,
    });
    // A plugin that the configuration doesn't name gets "warn".
    const policy = this.#config.plugins[name]?.errorHandling ?? "warn";
    if (policy === "throw") throw error;
    if (policy === "warn") run.warnings.push(`Plugin "${name}" failed: ${error.message}`);
    if (policy === "fallback") {
      run.warnings.push(`Plugin "${name}" failed, using fallback: ${error.message}`);
    }
    // Reached under every policy but "throw", so the error is kept even where no warning is
    // written.
    run.errors.push(error.message);
  }
}

export function createEmailParser(): EmailParser {
  return new EmailParser();
}

function transformAtOnce(plugin: EmailParserPlugin, run: ParseRun): Root {
  // Each plugin gets a context of its own here, whereas `process` creates one for all of them.
  const result = plugin.transform(run.tree, run.createContext());
  if (!(result instanceof Promise)) return result;
  // Nobody waits for it any more, so its failure must not count as unhandled.
  result.catch(() => {});
  throw new Error(`Plugin "${plugin.name}" is async but processSync was called. Use process() instead.`);
}

function toParserError(error: unknown): EmailParserError {
  if (error instanceof EmailParserError) return error;
  return new EmailParserError("parsing_error", messageOf(error), { originalError: error });
}
