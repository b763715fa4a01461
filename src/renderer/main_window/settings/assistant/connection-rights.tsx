/*
 * Lets the user decide for each tool whether a connection's agent does it, asks first or never
 * does it. Only what differs from the usual policy is kept, so a tool without an entry follows the
 * class of its side effects. The component holds no state: each choice makes a new set of policies
 * and goes out through onChange.
 */
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import type { Tool } from "../../agents/describe-tool.ts";
import { Select } from "../../primitives/select.tsx";
import { ToolGroups } from "./tool-groups.tsx";

/**
 * Null when nothing differs from the usual, so it has to be ruled out before the type of a single
 * policy can be read from it.
 */
type Policies = AgentSettings["actionPolicies"];
type Policy = NonNullable<Policies>[string];

const OPTIONS: readonly { value: Policy; label: string }[] = [
  { value: "allow", label: "Does it" },
  { value: "confirm", label: "Asks me" },
  { value: "block", label: "Never" },
];

/** What holds until the user decides otherwise. */
const USUAL: Readonly<Record<Tool["sideEffectClass"], Policy>> = {
  read: "allow",
  write: "confirm",
  destructive: "block",
};

interface ConnectionRightsProps {
  readonly policies: Policies;
  readonly onChange: (policies: Policies) => void;
}

/** What whoever writes from outside can have done. */
export function ConnectionRights({ policies, onChange }: ConnectionRightsProps) {
  const change = ({ id, sideEffectClass }: Tool, policy: Policy) => {
    // Takes out the tool's earlier entry in a copy. The policies passed in stay untouched.
    const { [id]: _before, ...others } = policies ?? {};
    // For a tool that writes, "confirm" is the usual and leaves no entry, while "allow" is kept
    // under its id.
    const changed = policy === USUAL[sideEffectClass] ? others : { ...others, [id]: policy };
    // The last entry gone means null and not an empty object, so there is one way to say that all
    // is as usual.
    onChange(Object.keys(changed).length > 0 ? changed : null);
  };
  return (
    <section aria-label="What it may do">
      <h3 className="font-medium">What it may do</h3>
      <p className="mt-0.5 mb-3 text-text-tertiary">
        It works for whoever writes to it from outside. Unless you say otherwise, it reads, asks before it
        changes something, and never deletes.
      </p>
      <ToolGroups
        renderTool={(tool) => (
          <div className="flex flex-wrap items-start justify-between gap-x-4 gap-y-1.5">
            <div className="min-w-0 flex-[1_1_14rem]">
              <p>{tool.name}</p>
              <p className="mt-0.5 text-text-tertiary">{tool.purpose}</p>
            </div>
            <Select
              label={tool.name}
              value={policies?.[tool.id] ?? USUAL[tool.sideEffectClass]}
              options={OPTIONS}
              onChange={(policy) => change(tool, policy)}
            />
          </div>
        )}
      />
    </section>
  );
}
