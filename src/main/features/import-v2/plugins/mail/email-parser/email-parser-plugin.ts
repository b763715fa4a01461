import type { Root } from "hast";
import type { EmailMetadata, EmailPattern } from "./email-metadata.ts";

/** What the plugins of one run share. */
export interface EmailPluginContext {
  readonly patterns: EmailPattern[];
  readonly metadata: EmailMetadata;
  warnings?: string[];
}

export interface EmailParserPlugin {
  readonly name: string;
  /** Higher runs earlier. */
  readonly priority?: number;
  /** Gives the tree for the next plugin, and leaves the one that it got as it was. */
  transform(tree: Root, context: EmailPluginContext): Root | Promise<Root>;
}

/** A plugin that needs no waiting. */
export interface SyncEmailParserPlugin extends EmailParserPlugin {
  transform(tree: Root, context: EmailPluginContext): Root;
}

export function addWarning(context: EmailPluginContext, warning: string): void {
  context.warnings ??= [];
  context.warnings.push(warning);
}
