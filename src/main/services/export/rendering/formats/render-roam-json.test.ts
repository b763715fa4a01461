import { expect, it } from "vitest";
import type { DocumentRow } from "../../working-database/rows.ts";
import { renderRoamJson } from "./render-roam-json.ts";

const row = (_id: number, depth: number, content: string, metadata: object = {}): DocumentRow => ({
  _id,
  depth,
  content,
  source_uid: `uid-${_id}`,
  container: null,
  sequence: _id,
  transformed_content: null,
  lossiness_score: 0,
  annotations_text: null,
  annotations_blocks: null,
  annotations_marks: null,
  ctime: null,
  mtime: null,
  metadata: JSON.stringify(metadata),
});

it("gives headings and numbered lists back to the graph from which they came", () => {
  const root = row(1, 0, "Trips", { original: { ":children/view-type": ":numbered" } });
  const heading = { original: { ":block/heading": "2", ":children/view-type": ":document" } };
  const plain = { original: { ":block/heading": "", ":children/view-type": "" } };
  const rows = [
    root,
    row(2, 1, "Kyoto", heading),
    row(3, 2, "temples", plain),
    row(4, 1, "Oslo", { heading: 1 }),
  ];
  let text = "";
  renderRoamJson(
    { root, rows, footnotes: [] },
    { write: (piece) => (text += piece) },
    { titleOf: () => "Trips" },
  );
  expect(JSON.parse(text)).toEqual([
    {
      title: "Trips",
      "view-type": "numbered",
      children: [
        {
          uid: "uid-2",
          string: "Kyoto",
          heading: 2,
          "view-type": "document",
          children: [{ uid: "uid-3", string: "temples", children: [] }],
        },
        { uid: "uid-4", string: "Oslo", heading: 1, children: [] },
      ],
    },
  ]);
});
