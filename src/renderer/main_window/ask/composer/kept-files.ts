const CACHE = "attached-files";
const addressOf = (id: string): string => `/attached/${id}`;

/** The browser keeps the files that are to go with a message, so that a restart doesn't lose them. */
export async function keepFile(id: string, file: Blob): Promise<void> {
  const cache = await caches.open(CACHE);
  await cache.put(addressOf(id), new Response(file));
}

/** Nothing where the browser has cleared it away. */
export async function readFile(id: string): Promise<Blob | undefined> {
  const cache = await caches.open(CACHE);
  return (await cache.match(addressOf(id)))?.blob();
}

export async function dropFile(id: string): Promise<void> {
  const cache = await caches.open(CACHE);
  await cache.delete(addressOf(id));
}

export async function dropFilesExcept(ids: ReadonlySet<string>): Promise<void> {
  if (!(await caches.has(CACHE))) return;
  const cache = await caches.open(CACHE);
  const kept = new Set([...ids].map((id) => new URL(addressOf(id), location.origin).href));
  for (const request of await cache.keys()) if (!kept.has(request.url)) await cache.delete(request);
}
