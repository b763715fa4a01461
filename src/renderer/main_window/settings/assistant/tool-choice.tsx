import type { Tool } from "../../agents/describe-tool.ts";
import { groupTools } from "../../agents/describe-tool.ts";
import { useTools } from "../../agents/use-tools.ts";
import { Checkbox, CheckboxField } from "../../primitives/checkbox.tsx";
import { Segments } from "../../primitives/segments.tsx";
import { ToolGroups } from "./tool-groups.tsx";

interface ToolChoiceProps {
  /** Undefined for all tools, also those that come later. */
  readonly chosen: readonly string[] | undefined;
  readonly onChange: (chosen: readonly string[] | undefined) => void;
}

/** Which tools an agent may use. */
export function ToolChoice({ chosen, onChange }: ToolChoiceProps) {
  const { data: tools = [] } = useTools();
  const change = (changed: readonly Tool[], isOn: boolean) => {
    const others = (chosen ?? []).filter((id) => !changed.some((tool) => tool.id === id));
    onChange(isOn ? [...others, ...changed.map(({ id }) => id)] : others);
  };
  return (
    <fieldset className="flex flex-col gap-3">
      <legend className="mb-1.5 font-medium">Tools</legend>
      <div>
        <Segments
          label="Tools"
          value={chosen ? "some" : "all"}
          options={[
            { value: "all", label: "All" },
            { value: "some", label: "Only some" },
          ]}
          // Whoever wants a limit wants at least to be answered from their entries.
          onChange={(extent) =>
            onChange(extent === "all" ? undefined : groupTools(tools)[0]?.tools.map(({ id }) => id))
          }
        />
      </div>
      {!chosen && (
        <p className="text-text-tertiary">
          It may use whatever Kestrune can do, also what comes with later versions. Before it changes, opens
          or deletes something, it asks you.
        </p>
      )}
      {chosen && (
        <>
          <ToolGroups
            renderGroupControl={({ title, tools }) => {
              const count = tools.filter(({ id }) => chosen.includes(id)).length;
              return (
                <Checkbox
                  aria-label={title}
                  checked={count === 0 ? false : count === tools.length || "mixed"}
                  onChange={(isOn) => change(tools, isOn)}
                  className="mt-0.5"
                />
              );
            }}
            renderTool={(tool) => (
              <CheckboxField
                label={tool.name}
                hint={tool.asksFirst ? `${tool.purpose} It asks you first.` : tool.purpose}
                checked={chosen.includes(tool.id)}
                onChange={(isOn) => change([tool], isOn)}
              />
            )}
          />
          {chosen.length === 0 && (
            <p role="alert" className="text-error-foreground">
              Choose at least one tool.
            </p>
          )}
        </>
      )}
    </fieldset>
  );
}
