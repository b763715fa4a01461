import { createRequire } from "node:module";
import type { Kysely } from "kysely";

// biome-ignore lint/suspicious/noExplicitAny: without declared tables a query may name any of them.
export type AnyTables = any;

const load = createRequire(import.meta.url);

let composer: Kysely<AnyTables> | undefined;

/** Puts queries together; their connections run them. */
export function getQueryComposer(): Kysely<AnyTables> {
  composer ??= createComposer();
  return composer;
}

function createComposer(): Kysely<AnyTables> {
  // Loaded with the first composed query: it has hundreds of files, and most threads run fixed SQL only.
  const { DummyDriver, Kysely, SqliteAdapter, SqliteIntrospector, SqliteQueryCompiler } = load(
    "kysely",
  ) as typeof import("kysely");
  const acquireConnection = async () => {
    throw new Error("Pass the composed query to all, get or run of its connection.");
  };
  return new Kysely({
    dialect: {
      createAdapter: () => new SqliteAdapter(),
      createDriver: () => Object.assign(new DummyDriver(), { acquireConnection }),
      createIntrospector: (database) => new SqliteIntrospector(database),
      createQueryCompiler: () => new SqliteQueryCompiler(),
    },
  });
}
