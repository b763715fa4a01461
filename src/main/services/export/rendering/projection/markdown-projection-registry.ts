import type { MarkdownProjectionTemplate, ProjectionTemplateInput } from "./markdown-projection-template.ts";

/** Knows which template suits a tree. */
export class MarkdownProjectionRegistry {
  readonly #templates = new Map<string, MarkdownProjectionTemplate>();
  #ordered: readonly MarkdownProjectionTemplate[] = [];

  register(template: MarkdownProjectionTemplate): void {
    this.#templates.set(template.id, template);
    this.#ordered = [...this.#templates.values()].sort((a, b) => b.priority - a.priority);
  }

  get(id: string): MarkdownProjectionTemplate | undefined {
    return this.#templates.get(id);
  }

  /** In the order in which they are tried. */
  list(): readonly MarkdownProjectionTemplate[] {
    return this.#ordered;
  }

  resolve(input: ProjectionTemplateInput): MarkdownProjectionTemplate {
    const { forceTemplateId, preferredTemplateIds } = input.context.options.templateHints;
    if (forceTemplateId !== undefined) {
      const forced = this.get(forceTemplateId);
      if (forced) return forced;
      throw new Error(`Forced Markdown projection template '${forceTemplateId}' is not registered.`);
    }
    const preferred = preferredTemplateIds.flatMap((id) => this.get(id) ?? []);
    const template = [...preferred, ...this.list()].find((candidate) => candidate.matches(input));
    if (!template) throw new Error("Markdown projection registry has no fallback template.");
    return template;
  }
}
