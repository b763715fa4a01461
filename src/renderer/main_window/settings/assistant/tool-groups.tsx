import { ChevronDown } from "lucide-react";
import { type ReactNode, useId, useState } from "react";
import { groupTools, type Tool, type ToolGroup } from "../../agents/describe-tool.ts";
import { useTools } from "../../agents/use-tools.ts";
import { countOf } from "../../formats/numbers.ts";
import { Button } from "../../primitives/button.tsx";
import { cx } from "../../primitives/cx.ts";
import { SkeletonLines } from "../../primitives/skeleton.tsx";
import { Problem } from "../../problems/problem.tsx";

interface ToolGroupsProps {
  /** Stands for all tools of a group. */
  readonly renderGroupControl?: (group: ToolGroup) => ReactNode;
  readonly renderTool: (tool: Tool) => ReactNode;
}

/** All tools by what they are for. Single ones show when a group is opened. */
export function ToolGroups(controls: ToolGroupsProps) {
  const { data: tools, error, refetch } = useTools();
  if (error) return <Problem what="The tools could not be listed." error={error} onRetry={refetch} />;
  if (!tools) return <SkeletonLines />;
  return (
    <ul className="divide-y divide-border-subtle rounded-lg border border-border-default">
      {groupTools(tools).map((group) => (
        <Group key={group.title} group={group} {...controls} />
      ))}
    </ul>
  );
}

function Group({ group, renderGroupControl, renderTool }: ToolGroupsProps & { readonly group: ToolGroup }) {
  const { title, purpose, tools } = group;
  const [isOpen, setOpen] = useState(false);
  const id = useId();
  return (
    <li className="px-3.5 py-3">
      <div className="flex items-start gap-2.5">
        {renderGroupControl?.(group)}
        <div className="min-w-0 flex-1">
          <p className="font-medium">{title}</p>
          <p className="mt-0.5 text-text-tertiary">{purpose}</p>
        </div>
        <Button
          kind="quiet"
          size="small"
          aria-expanded={isOpen}
          aria-controls={id}
          aria-label={`${countOf(tools.length, "tool")}: ${title}`}
          className="-mr-1.5"
          onClick={() => setOpen(!isOpen)}
        >
          {countOf(tools.length, "tool")}
          <ChevronDown aria-hidden className={cx("size-3.5 transition-transform", isOpen && "rotate-180")} />
        </Button>
      </div>
      {isOpen && (
        <ul id={id} className="mt-3 flex flex-col gap-3 pl-6.5">
          {tools.map((tool) => (
            <li key={tool.id}>{renderTool(tool)}</li>
          ))}
        </ul>
      )}
    </li>
  );
}
