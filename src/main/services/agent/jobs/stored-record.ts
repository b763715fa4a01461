import { maskSecrets } from "../../../libs/mask-secrets.ts";

export type StoredRow = Readonly<Record<string, unknown>>;

/** For what is only kept to be read again: nobody needs the keys in it. */
export function withoutSecrets(row: StoredRow, columns: readonly string[] = Object.keys(row)): StoredRow {
  const masked = columns.flatMap((column) => {
    const value = row[column];
    return typeof value === "string" ? [[column, maskSecrets(value)] as const] : [];
  });
  return { ...row, ...Object.fromEntries(masked) };
}

/** Turns records into rows and back. Columns have the fields' names in snake case; what is absent is NULL. */
export class RecordFormat<Stored extends object> {
  readonly #jsonFields: ReadonlySet<string>;
  readonly #fallbacks: Partial<Stored> | undefined;

  /** With fallbacks, a damaged field does not keep the rest of its row from being read. */
  constructor(jsonFields: readonly (keyof Stored & string)[], fallbacks?: Partial<Stored>) {
    this.#jsonFields = new Set(jsonFields);
    this.#fallbacks = fallbacks;
  }

  toRow(fields: { readonly [Field in keyof Stored]?: Stored[Field] | null }): StoredRow {
    const given = Object.entries(fields).filter(([, value]) => value !== undefined);
    return Object.fromEntries(given.map(([field, value]) => [toColumn(field), this.#toValue(field, value)]));
  }

  toRecord(row: StoredRow): Stored {
    const fields = Object.entries(row)
      .filter(([, value]) => value !== null)
      .map(([column, value]) => [toField(column), value] as const)
      .map(([field, value]) => [field, this.#jsonFields.has(field) ? this.#parse(String(value)) : value])
      .filter(([, value]) => value !== undefined);
    return { ...this.#fallbacks, ...Object.fromEntries(fields) };
  }

  #parse(json: string): unknown {
    try {
      return JSON.parse(json);
    } catch (error) {
      if (this.#fallbacks) return undefined;
      throw error;
    }
  }

  #toValue(field: string, value: unknown): unknown {
    if (value !== null && this.#jsonFields.has(field)) return JSON.stringify(value);
    return typeof value === "boolean" ? Number(value) : value;
  }
}

export function toColumn(field: string): string {
  return field.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}

function toField(column: string): string {
  return column.replace(/_(.)/g, (_match, letter: string) => letter.toUpperCase());
}
