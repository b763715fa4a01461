import { useState } from "react";
import type { AgentSettings } from "../../../../../shared/agent/agent-settings.ts";
import { Button } from "../../primitives/button.tsx";
import { TextArea } from "../../primitives/field.tsx";
import { SettingRow } from "../setting-list.tsx";

interface InstructionsProps {
  readonly kind: AgentSettings["kind"];
  readonly value: string | null;
  /** Whose instructions it has without some of its own. */
  readonly heir: string | undefined;
  readonly onChange: (instructions: string) => void;
}

/** What an agent always keeps in mind. What the default one came with is long, and few want to change it. */
export function Instructions({ kind, value, heir, onChange }: InstructionsProps) {
  const [isShown, setShown] = useState(kind !== "default");
  if (!isShown) {
    return (
      <SettingRow label="Instructions" hint="It knows how to work with your entries.">
        <Button onClick={() => setShown(true)}>Show and change</Button>
      </SettingRow>
    );
  }
  return (
    <TextArea
      label="Instructions"
      hint={
        kind === "default"
          ? "Leave this empty to get back what it came with."
          : "What it always keeps in mind: what it is for, how it writes, what it leaves alone."
      }
      placeholder={heir && `The same as ${heir}`}
      autoFocus={kind === "default"}
      value={value ?? ""}
      onChange={(event) => onChange(event.target.value)}
    />
  );
}
