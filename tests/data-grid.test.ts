/*
 * Queries a table again and again while 5000 pages are imported, to show that writing doesn't hold
 * up reading. An event in the page tells that the blocks have changed and ends the loop. The rows,
 * their total and the record of the import are checked after that.
 */
import { expect, it } from "vitest";
import { DataGridIpcChannel, DataGridRendererChannel } from "../shared/channels/data-grid.ts";
import { V2TestIpcChannel } from "../shared/channels/import.ts";
import type { DatabasesResponse, DataGridQueryResponse } from "../shared/data-grid/data-grid-requests.ts";
import { ask } from "./support/ask.ts";
import { startApplication } from "./support/start.ts";

it("The tables answer while an import writes, and hear when it is done", async () => {
  const page = await startApplication().mainPage();
  // A failed query ends the test here, so the loop below can't count it as an answer.
  const read = async <Data>(channel: string, request?: object) => {
    const answer = (await ask(page, channel, request)) as { data: Data; error?: unknown };
    expect(answer.error).toBeUndefined();
    return answer.data;
  };
  const { databases } = await read<DatabasesResponse>(DataGridIpcChannel.GET_DATABASES);
  const database = databases[0]!.id;
  const list = (entity: string) =>
    read<DataGridQueryResponse>(DataGridIpcChannel.QUERY, {
      database,
      entity,
      filters: [],
      sorts: [],
      pagination: { limit: 20 },
    });
  // The listener is set up before the import starts, or the event could be missed. The promise
  // isn't awaited here, since it settles only with an event that names the blocks.
  const isStale = page.evaluate(
    (channel) =>
      new Promise((resolve) => {
        window.kestrune.on(channel, (event) => {
          const { data } = event as { data: { entities: string[] } };
          if (data.entities.includes("blocks")) resolve(data);
        });
      }),
    DataGridRendererChannel.INVALIDATE,
  );

  const pages = Array.from({ length: 5000 }, (_, id) => ({ id: `page-${id}`, title: `Page ${id}` }));
  await read(V2TestIpcChannel.START_IMPORT, {
    datasourceName: "test",
    datastoreName: "Notes",
    datastoreDescription: "",
    importType: "manual",
    source: { type: "data", data: { pages } },
  });
  // A promise can't be asked whether it has settled, so the loop looks at this flag between two
  // queries.
  let isDone = false;
  void isStale.then(() => {
    isDone = true;
  });
  let answers = 0;
  while (!isDone) {
    await list("blocks");
    answers += 1;
  }
  // If reading had to wait for the import, the first query could be answered at its end and the
  // loop would stop at 1.
  expect(answers).toBeGreaterThan(1);
  expect(await isStale).toMatchObject({ database, operation: "update" });
  // The limit of 20 cuts the rows but not the total.
  expect(await list("blocks")).toMatchObject({ data: { length: 20 }, totalCount: 5000 });
  expect(await list("eventstore-operations")).toMatchObject({
    data: expect.arrayContaining([
      expect.objectContaining({
        operationType: "import",
        datastoreName: "Notes",
        canOpenInDataPreview: true,
      }),
    ]),
  });
});
