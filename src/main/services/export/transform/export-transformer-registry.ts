/*
 * Keeps one rule for each pair of annotation type and format, and picks what writes an annotation.
 * The rules live in a map by that pair; a map by id and two indexes of ids serve the other
 * lookups, and registering or unregistering has to keep all of them in step. A transform tries the
 * enabled rule first, then the fallback of the format, and at last joins the children as they are.
 */
import type { TransformContext } from "./transform-context.ts";
import type {
  TransformAnnotation,
  TransformConfig,
  TransformOutput,
  TransformRule,
} from "./transform-rule.ts";

/** The rules by which annotated text is written in other formats. */
export class ExportTransformerRegistry {
  readonly #rules = new Map<string, TransformRule>();
  readonly #fallbacks = new Map<string, TransformRule>();
  readonly #formatIndex = new Map<string, Set<string>>();
  readonly #annotationIndex = new Map<string, Set<string>>();
  /**
   * Ids have to be unique over all types and formats, since this map holds one rule for each. The
   * two indexes store ids that are looked up here.
   */
  readonly #ruleById = new Map<string, TransformRule>();

  /** Takes the place of a rule for the same type and format. */
  register(rule: TransformRule): void {
    const key = toKey(rule.annotationType, rule.targetFormat);
    const replaced = this.#rules.get(key);
    // This must come before the new entries are made: a replacement with the same id would
    // otherwise be removed along with the old rule.
    if (replaced) this.#removeFromIndexes(replaced);
    this.#rules.set(key, rule);
    this.#ruleById.set(rule.id, rule);
    addTo(this.#formatIndex, rule.targetFormat, rule.id);
    addTo(this.#annotationIndex, rule.annotationType, rule.id);
  }

  registerAll(rules: readonly TransformRule[]): void {
    for (const rule of rules) this.register(rule);
  }

  /**
   * Answers false for an id that is unknown or whose rule was replaced. Fallbacks can't be removed
   * this way.
   */
  unregister(ruleId: string): boolean {
    const rule = this.#ruleById.get(ruleId);
    if (!rule) return false;
    this.#rules.delete(toKey(rule.annotationType, rule.targetFormat));
    this.#removeFromIndexes(rule);
    return true;
  }

  getRule(annotationType: string, format: string): TransformRule | undefined {
    return this.#rules.get(toKey(annotationType, format));
  }

  hasRule(annotationType: string, format: string): boolean {
    return this.#rules.has(toKey(annotationType, format));
  }

  getAllRules(): TransformRule[] {
    return [...this.#rules.values()];
  }

  getRulesForFormat(format: string): TransformRule[] {
    return this.#rulesOf(this.#formatIndex.get(format));
  }

  getRulesForAnnotation(annotationType: string): TransformRule[] {
    return this.#rulesOf(this.#annotationIndex.get(annotationType));
  }

  /** Writes what no rule of the format is there for. */
  setFallback(format: string, rule: TransformRule): void {
    this.#fallbacks.set(format, rule);
  }

  getFallback(format: string): TransformRule | undefined {
    return this.#fallbacks.get(format);
  }

  transform(
    annotation: TransformAnnotation,
    format: string,
    children: readonly string[],
    context: TransformContext,
  ): TransformOutput {
    return this.transformWithConfig(annotation, format, children, context, context.config);
  }

  /**
   * The given config only decides which rule is used; the rule itself still receives the context
   * with the config it already had.
   */
  transformWithConfig(
    annotation: TransformAnnotation,
    format: string,
    children: readonly string[],
    context: TransformContext,
    config: TransformConfig,
  ): TransformOutput {
    const { type } = annotation;
    const rule = this.getRule(type, format);
    if (rule && this.isRuleEnabled(rule, config)) return rule.transform(annotation, children, context);
    // This comes before the fallback, which would otherwise bring the text back.
    if (rule?.suppressWhenDisabled) return { output: "", metadata: { suppressed: true, ruleId: rule.id } };

    const fallback = this.#fallbacks.get(format);
    if (fallback && this.isRuleEnabled(fallback, config)) {
      return fallback.transform(annotation, children, context);
    }
    // Reached also when the fallback is switched off: the text survives without markup, and a note
    // tells of the missing rule.
    return {
      output: children.join(""),
      metadata: {
        originalAnnotationType: type,
        lossinessNotes: `No transform rule found for ${type} → ${format}`,
      },
    };
  }

  isRuleEnabled(rule: TransformRule, config: TransformConfig): boolean {
    const { ruleOverrides = {}, enableGroups = [], disableGroups = [] } = config;
    // The most exact setting wins: the id, then disabled groups, then enabled groups, then the
    // default. A rule in a disabled group still runs if its override is true, and an override of
    // false counts even if its group is enabled.
    if (Object.hasOwn(ruleOverrides, rule.id)) return ruleOverrides[rule.id]!;
    if (rule.groups.some((group) => disableGroups.includes(group))) return false;
    if (rule.groups.some((group) => enableGroups.includes(group))) return true;
    // A rule that says nothing about its default is enabled.
    return rule.enabledByDefault !== false;
  }

  /** Formats that have nothing but a fallback are not among them. */
  getRegisteredFormats(): string[] {
    return [...this.#formatIndex.keys()];
  }

  getRegisteredAnnotationTypes(): string[] {
    return [...this.#annotationIndex.keys()];
  }

  getRuleCount(): number {
    return this.#rules.size;
  }

  getDebugSummary() {
    return {
      ruleCount: this.getRuleCount(),
      formats: this.getRegisteredFormats(),
      annotationTypes: this.getRegisteredAnnotationTypes(),
      fallbackFormats: [...this.#fallbacks.keys()],
    };
  }

  #rulesOf(ids: ReadonlySet<string> = new Set()): TransformRule[] {
    return [...ids].map((id) => this.#ruleById.get(id)!);
  }

  #removeFromIndexes({ id, targetFormat, annotationType }: TransformRule): void {
    this.#ruleById.delete(id);
    removeFrom(this.#formatIndex, targetFormat, id);
    removeFrom(this.#annotationIndex, annotationType, id);
  }
}

function toKey(annotationType: string, format: string): string {
  return `${annotationType}::${format}`;
}

function addTo(index: Map<string, Set<string>>, key: string, id: string): void {
  const ids = index.get(key);
  if (ids) ids.add(id);
  else index.set(key, new Set([id]));
}

function removeFrom(index: Map<string, Set<string>>, key: string, id: string): void {
  const ids = index.get(key);
  ids?.delete(id);
  // An empty set goes together with its key, because the keys are what getRegisteredFormats and
  // getRegisteredAnnotationTypes list.
  if (ids?.size === 0) index.delete(key);
}
