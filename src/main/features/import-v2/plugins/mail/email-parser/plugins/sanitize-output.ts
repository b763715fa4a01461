/*
 * Builds a plugin that cuts a mail's tree down to the tags, attributes and address schemes of one
 * schema. The schema is put together once, when the plugin is created. Each transform then works
 * on a copy: unwanted elements are unwrapped first, and the sanitizer goes over the rest. The
 * difference in nodes between input and output goes into the metadata and, if nodes are gone, into
 * a warning.
 */
import type { Nodes, Root } from "hast";
import { sanitize } from "hast-util-sanitize";
import { addWarning, type SyncEmailParserPlugin } from "../email-parser-plugin.ts";
import { copyTree } from "../tree/copy-tree.ts";
import { unwrapElements } from "../tree/unwrap-elements.ts";
import {
  MODERATE_SCHEMA,
  PERMISSIVE_SCHEMA,
  type SanitizingSchema,
  STRICT_SCHEMA,
} from "./sanitizing-schemas.ts";

export interface SanitizeOutputOptions {
  readonly mode?: "strict" | "moderate" | "permissive";
  /** These replace what the mode allows. */
  readonly allowedTags?: readonly string[];
  readonly allowedAttributes?: SanitizingSchema["attributes"];
  readonly allowedSchemes?: readonly string[];
  readonly allowDataAttributes?: boolean;
}

/** Whose content goes with them. That of other elements stays. */
const WITHOUT_READABLE_CONTENT = ["script", "style", "title", "template", "noscript"];

export function sanitizeOutput(options: SanitizeOutputOptions = {}): SyncEmailParserPlugin {
  const mode = options.mode ?? "moderate";
  const schema = { ...chooseSchema(options), strip: WITHOUT_READABLE_CONTENT };
  // Elements that go with their content must get past the unwrapping, which would leave a script's
  // text in the mail as if it were there to read.
  const keptTags = new Set([...schema.tagNames, ...WITHOUT_READABLE_CONTENT]);
  return {
    name: "sanitizeOutput",
    priority: 5,
    transform(tree, context) {
      const allowed = copyTree(tree);
      // The sanitizer would do it too, but not with a hundred thousand children.
      unwrapElements(allowed, ({ tagName }) => !keptTags.has(tagName));
      const sanitized = { ...(sanitize(allowed, schema) as Root), data: tree.data };
      // An unwrapped element counts as one node, a dropped script with its text as two.
      const removed = countNodes(tree) - countNodes(sanitized);
      const before = context.metadata.sanitization;
      // Numbers of an earlier run on the same context are added up, while the mode stays that of
      // the first run.
      context.metadata.sanitization = {
        nodesRemoved: (before?.nodesRemoved ?? 0) + removed,
        mode: before?.mode ?? mode,
      };
      if (removed > 0) {
        addWarning(context, `Sanitization (${mode} mode) removed ${removed} nodes for security`);
      }
      return sanitized;
    },
  };
}

/**
 * Since given attributes take the place of the mode's, allowDataAttributes has no effect beside
 * allowedAttributes. Given schemes hold for href and src alike.
 */
function chooseSchema(options: SanitizeOutputOptions): SanitizingSchema {
  const base = schemaOf(options.mode);
  const { allowedSchemes, allowDataAttributes } = options;
  const attributes = allowDataAttributes
    ? { ...base.attributes, "*": [...(base.attributes?.["*"] ?? []), "data*"] }
    : base.attributes;
  return {
    tagNames: options.allowedTags ? [...options.allowedTags] : base.tagNames,
    attributes: options.allowedAttributes ?? attributes,
    protocols: allowedSchemes ? { href: [...allowedSchemes], src: [...allowedSchemes] } : base.protocols,
  };
}

function schemaOf(mode: SanitizeOutputOptions["mode"]): SanitizingSchema {
  if (mode === "strict") return STRICT_SCHEMA;
  return mode === "permissive" ? PERMISSIVE_SCHEMA : MODERATE_SCHEMA;
}

function countNodes(node: Nodes): number {
  if (!("children" in node)) return 1;
  let count = 1;
  for (const child of node.children) count += countNodes(child);
  return count;
}
