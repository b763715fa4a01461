import type {
  SchemaDescription,
  SchemaEntity,
  SchemaExample,
  SchemaRelationship,
} from "./schema-description.ts";

export interface EntityInfo {
  readonly name: string;
  readonly purpose: string;
  readonly category: string;
  readonly columns: readonly {
    readonly name: string;
    readonly type: string;
    readonly purpose: string;
    readonly sensitive: boolean;
  }[];
  readonly commonQueries: readonly string[] | undefined;
  readonly sensitivity: number;
}

interface TableRelationships {
  readonly relatedTables: readonly string[];
  readonly relationships: readonly SchemaRelationship[];
}

/** What a model has to know of the tables that a query is about. */
export interface QueryContext {
  readonly entities: Readonly<Record<string, EntityInfo>>;
  readonly relationships: Readonly<Record<string, TableRelationships>>;
  /** That of the most sensitive table. */
  readonly sensitivity: number;
  readonly hints: readonly string[];
  readonly examples?: readonly SchemaExample[];
}

const MAX_EXAMPLES = 5;
const SHORTEST_KEYWORD = 3;

const TABLE_PATTERNS = [
  /(?:from|join)\s+([a-z_]\w*)/g,
  /(?:into|update)\s+([a-z_]\w*)/g,
  /table\s+([a-z_]\w*)/g,
  /[`'"]([a-z_]\w*)[`'"]/g,
];

const QUERY_HINTS: readonly (readonly [words: RegExp, hint: string])[] = [
  [/recent|latest|last/, "Use datetime('now', '-X days') for relative time queries"],
  [/count|sum|average/, "Remember to GROUP BY when using aggregate functions"],
  [/join/, "Ensure join conditions match the relationship definitions"],
  [/user/, "User data often requires joining with blocks or sessions tables"],
];

/** Finds what a schema says about a query, be it SQL or plain words. */
export class QueryContextBuilder {
  readonly stopWords: ReadonlySet<string> = new Set([
    "select",
    "from",
    "where",
    "and",
    "or",
    "join",
    "on",
    "group",
    "by",
    "order",
    "having",
    "limit",
    "offset",
    "insert",
    "into",
    "values",
    "update",
    "set",
    "delete",
    "table",
    "inner",
    "left",
    "right",
    "outer",
    "cross",
    "asc",
    "desc",
    "as",
    "in",
    "not",
    "null",
    "is",
    "between",
    "like",
    "distinct",
    "all",
    "any",
    "exists",
  ]);

  /** The tables, in lower case, are those that the query names unless they are given. */
  build(query: string, schema: SchemaDescription, tables = this.extractTables(query)): QueryContext {
    const keywords = this.extractKeywords(query);
    const allEntities = Object.values(schema.entities);
    const entities = tables.flatMap(
      (table) => allEntities.find(({ tableName }) => tableName.toLowerCase() === table) ?? [],
    );
    const relationships = schema.relationships.filter(({ from, to }) =>
      [from, to].some((table) => tables.includes(table.toLowerCase())),
    );
    const examples = allEntities
      .flatMap((entity) => entity.examples ?? [])
      .filter((example) => this.isExampleRelevant(example, keywords, tables))
      .map((example) => ({ example, score: this.scoreExample(example, keywords, tables) }))
      .toSorted((one, other) => other.score - one.score)
      .slice(0, MAX_EXAMPLES)
      .map(({ example }) => example);
    const hints = [
      ...entities.flatMap(({ name, commonOperations }) =>
        commonOperations?.length ? [`${name}: ${commonOperations.join(", ")}`] : [],
      ),
      ...relationships.map(({ from, to, joinPath }) => `Join ${from} with ${to}: ${joinPath}`),
      ...this.generateQueryHints(query),
    ];
    return {
      entities: Object.fromEntries(entities.map((entity) => [entity.tableName, toEntityInfo(entity)])),
      relationships: groupByTable(relationships),
      sensitivity: Math.max(0, ...entities.map(({ sensitivity }) => sensitivity)),
      hints: [...new Set(hints)],
      ...(examples.length > 0 && { examples }),
    };
  }

  extractTables(query: string): string[] {
    const lowerCased = query.toLowerCase();
    const names = TABLE_PATTERNS.flatMap((pattern) =>
      [...lowerCased.matchAll(pattern)].map(([, name = ""]) => name),
    );
    return [...new Set(names)].filter((name) => !this.stopWords.has(name));
  }

  extractKeywords(query: string): string[] {
    const words = query
      .toLowerCase()
      .replace(/[^\w\s]/g, " ")
      .split(/\s+/);
    return [...new Set(words)].filter((word) => word.length >= SHORTEST_KEYWORD && !this.stopWords.has(word));
  }

  isExampleRelevant(example: SchemaExample, keywords: readonly string[], tables: readonly string[]): boolean {
    return this.scoreExample(example, keywords, tables) > 0;
  }

  scoreExample(
    { query, description, tags = [] }: SchemaExample,
    keywords: readonly string[],
    tables: readonly string[],
  ): number {
    const countIn = (text: string, words: readonly string[]) =>
      words.filter((word) => text.toLowerCase().includes(word)).length;
    const tagged = tags.reduce((count, tag) => count + countIn(tag, keywords), 0);
    return (
      10 * countIn(query, tables) +
      5 * countIn(query, keywords) +
      3 * countIn(description, keywords) +
      2 * tagged
    );
  }

  generateQueryHints(query: string): string[] {
    const lowerCased = query.toLowerCase();
    return QUERY_HINTS.filter(([words]) => words.test(lowerCased)).map(([, hint]) => hint);
  }
}

export function toEntityInfo(entity: SchemaEntity): EntityInfo {
  const { name, purpose, category, columns, commonOperations, sensitivity } = entity;
  return {
    name,
    purpose,
    category,
    sensitivity,
    columns: columns.map(({ sensitive = false, ...column }) => ({ ...column, sensitive })),
    commonQueries: commonOperations,
  };
}

function groupByTable(relationships: readonly SchemaRelationship[]): Record<string, TableRelationships> {
  const groups = Map.groupBy(relationships, ({ from }) => from);
  return Object.fromEntries(
    [...groups].map(([from, group]) => [
      from,
      { relatedTables: group.map(({ to }) => to), relationships: group },
    ]),
  );
}
