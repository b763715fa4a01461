export interface TableDefinition {
  readonly name: string;
  readonly columns: Readonly<Record<string, ColumnDefinition>>;
  /** Columns that make up the key together, where no single column is the key. */
  readonly primaryKey?: readonly string[];
  /** Groups of columns whose values occur only once together. */
  readonly unique?: readonly (readonly string[])[];
  /** Columns by the index's name. Unique and partial indexes are created by statements of their own. */
  readonly indexes?: Readonly<Record<string, readonly string[]>>;
}

export interface ColumnDefinition {
  readonly type: "INTEGER" | "TEXT" | "REAL" | "BLOB";
  readonly primaryKey?: boolean;
  readonly autoIncrement?: boolean;
  readonly notNull?: boolean;
  readonly unique?: boolean;
  readonly default?: string | number | boolean | null;
  /** SQL that gives each row's default, as "datetime('now')". */
  readonly defaultExpression?: string;
  readonly references?: ColumnReference;
}

export interface ColumnReference {
  readonly table: string;
  /** "id" where none is named. */
  readonly column?: string;
  readonly onDelete?: ReferenceAction;
  readonly onUpdate?: ReferenceAction;
}

export type ReferenceAction = "CASCADE" | "SET NULL" | "SET DEFAULT" | "RESTRICT" | "NO ACTION";
