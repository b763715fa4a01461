import type { ConnectionManager } from "../../database/connection/connection-manager.ts";

/** Ends the work before the database is closed, which may then be deleted or replaced. */
export async function whileDatabaseStays<Result>(
  connections: Pick<ConnectionManager, "beforeClosing">,
  databasePath: string,
  signal: AbortSignal,
  work: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  const closing = new AbortController();
  const stopListening = connections.beforeClosing(async (path) => {
    if (path !== databasePath) return;
    closing.abort(new Error("The vault's database was closed meanwhile"));
    await working.catch(() => {});
  });
  const working = work(AbortSignal.any([signal, closing.signal]));
  try {
    return await working;
  } finally {
    stopListening();
  }
}
