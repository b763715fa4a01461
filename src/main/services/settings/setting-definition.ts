/** What a global setting is, and which values it takes. */
export interface SettingDefinition {
  readonly key: string;
  /** For people to read: only `validate` decides about a value. */
  readonly type: "string" | "number" | "boolean" | "object" | "array";
  readonly category: string;
  readonly description: string;
  /** Stored when the application starts without the setting. */
  readonly defaultValue: unknown;
  readonly validation: {
    /** Whether a start reports the setting when its value is null. */
    readonly required: boolean;
    readonly validate: (value: unknown) => boolean;
    readonly errorMessage?: string;
  };
}

/** Why the definition refuses the value; nothing when it takes it. */
export function findFault({ validation }: SettingDefinition, value: unknown): string | undefined {
  return validation.validate(value) ? undefined : (validation.errorMessage ?? "Invalid setting value");
}
