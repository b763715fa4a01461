/*
 * Checks that groupTools orders groups and their tools by its own table, and not by the order in
 * which the tools are given.
 */
import { expect, it } from "vitest";
import type { WordsForPeople } from "../../../main/services/action-registry/action-definition.ts";
import { describeTool, groupTools } from "./describe-tool.ts";

it("groups tools as their actions say, and else by their domain, in whatever order these start", () => {
  const toolOf = (id: string, forPeople?: WordsForPeople) =>
    describeTool({
      id,
      name: "Mark Block",
      description: "Mark a block",
      forPeople,
      sideEffectClass: "write",
      requiresApproval: false,
    });
  // No beginning in the table's named groups fits later.mark or note.mark. The first is placed by
  // the group it names itself and comes last there; the second ends up under More.
  const tools = [
    toolOf("collection.mark"),
    toolOf("later.mark", { group: "Projects and collections" }),
    toolOf("note.mark"),
    toolOf("project.mark"),
  ];
  const groups = groupTools(tools).map(({ title, tools: members }) => [title, members.map(({ id }) => id)]);
  expect(groups).toEqual([
    ["Projects and collections", ["project.mark", "collection.mark", "later.mark"]],
    ["More", ["note.mark"]],
  ]);
});
