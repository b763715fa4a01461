import { useMutation } from "@tanstack/react-query";
import { type ComponentProps, type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { notify } from "../../notifications/notify.ts";
import { TextField } from "../../primitives/field.tsx";
import { explainBriefly } from "../../problems/explain-problem.ts";

interface SavedTextFieldProps
  extends Pick<ComponentProps<"input">, "type" | "autoComplete" | "maxLength" | "placeholder"> {
  readonly label: string;
  readonly hint?: ReactNode;
  readonly className?: string;
  /** As it is stored. */
  readonly value: string;
  /** What is wrong with a text, and what would be right. */
  readonly findFault?: (text: string) => string | null;
  readonly onSave: (text: string) => Promise<unknown>;
}

/** Saves what was typed when one leaves it or presses Enter. What can't be saved stays in it, with the reason. */
export function SavedTextField({ value, findFault, onSave, ...field }: SavedTextFieldProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const [isLeft, setLeft] = useState(false);
  const saving = useMutation({
    mutationFn: onSave,
    onSuccess: (_, saved) => setTyped((current) => (current?.trim() === saved ? null : current)),
  });
  const text = typed?.trim() ?? value;
  const fault = text === value ? null : (findFault?.(text) ?? null);
  const save = () => {
    setLeft(true);
    if (text === value) setTyped(null);
    else if (!fault && !saving.isPending) saving.mutate(text);
  };
  // The field doesn't lose the focus when its screen goes.
  const saveAtEnd = useEffectEvent(() => {
    if (text === value || fault || saving.isPending || saving.isError) return;
    onSave(text).catch((error: unknown) =>
      notify("error", `“${text}” could not be saved. ${explainBriefly(error)}`),
    );
  });
  useEffect(() => () => saveAtEnd(), []);
  return (
    <TextField
      {...field}
      value={typed ?? value}
      error={isLeft && fault ? fault : saving.isError ? `Not saved. ${explainBriefly(saving.error)}` : null}
      onChange={(event) => {
        setTyped(event.target.value);
        setLeft(false);
        saving.reset();
      }}
      onBlur={save}
      onKeyDown={(event) => event.key === "Enter" && !event.nativeEvent.isComposing && save()}
    />
  );
}
