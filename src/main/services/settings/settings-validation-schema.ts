/** What one setting of a user must be like. */
export interface SettingValidationRule {
  /** Another word leaves the kind unchecked. */
  readonly type?: string;
  readonly required?: boolean;
  /** Lengths of 0 are no bounds; values of 0 are. */
  readonly minLength?: number;
  readonly maxLength?: number;
  readonly pattern?: RegExp;
  readonly minValue?: number;
  readonly maxValue?: number;
  readonly enum?: readonly unknown[];
  readonly validate?: (value: unknown) => boolean;
}

/** The rules of a user's settings, by setting. */
export type SettingsValidationSchema = Readonly<Record<string, SettingValidationRule>>;

export type SettingsDocument = Readonly<Record<string, unknown>>;

/** What is wrong with a user's settings, in the order of the rules. */
export function findSettingsFaults(schema: SettingsValidationSchema, document: SettingsDocument): string[] {
  return Object.entries(schema).flatMap(([key, rule]) => {
    const value = document[key] ?? null;
    const faults = value === null ? faultsOfMissing(rule) : faultsOf(rule, value);
    return faults.map((fault) => `Setting "${key}" ${fault}`);
  });
}

function faultsOfMissing({ required }: SettingValidationRule): string[] {
  return required ? ["is required"] : [];
}

function faultsOf(rule: SettingValidationRule, value: unknown): string[] {
  const faults = faultsOfKind(rule, value);
  if (rule.enum && !rule.enum.includes(value)) faults.push(`must be one of: ${rule.enum.join(", ")}`);
  if (rule.validate && !rule.validate(value)) faults.push("failed custom validation");
  return faults;
}

function faultsOfKind(rule: SettingValidationRule, value: unknown): string[] {
  switch (rule.type) {
    case "string":
      return typeof value === "string" ? faultsOfText(rule, value) : ["must be a string"];
    case "number":
      return typeof value === "number" ? faultsOfNumber(rule, value) : ["must be a number"];
    case "boolean":
      return typeof value === "boolean" ? [] : ["must be a boolean"];
    case "array":
      return Array.isArray(value) ? [] : ["must be an array"];
    case "object":
      return typeof value === "object" && !Array.isArray(value) ? [] : ["must be an object"];
    default:
      return [];
  }
}

function faultsOfText({ minLength, maxLength, pattern }: SettingValidationRule, text: string): string[] {
  const faults: string[] = [];
  if (minLength && text.length < minLength) faults.push(`must be at least ${minLength} characters long`);
  if (maxLength && text.length > maxLength) faults.push(`must be at most ${maxLength} characters long`);
  // Unlike `test`, a search starts at the beginning each time, also with a global pattern.
  if (pattern && text.search(pattern) === -1) faults.push(`must match pattern ${pattern}`);
  return faults;
}

function faultsOfNumber({ minValue, maxValue }: SettingValidationRule, number: number): string[] {
  const faults: string[] = [];
  if (minValue !== undefined && number < minValue) faults.push(`must be at least ${minValue}`);
  if (maxValue !== undefined && number > maxValue) faults.push(`must be at most ${maxValue}`);
  return faults;
}
