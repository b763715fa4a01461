/*
 * Shows a single text field inside the common answer form and hands over what was typed. Ordinary
 * text and passwords are held in different places, and the field works on whichever pair applies.
 */
import { useState } from "react";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { TextField } from "../primitives/field.tsx";
import { AnswerForm } from "./answer-form.tsx";
import { useTyped } from "./use-typed.ts";

/** Takes a line of text. */
export function TextAnswer({ question }: { readonly question: HITLRequest }) {
  const { label, placeholder, inputType, required } = question.inputData ?? {};
  const isSecret = inputType === "password";
  const [draft = "", setDraft] = useTyped(question.id);
  // Lives in this component alone and is gone when it unmounts, whereas the draft above is kept in
  // a module-wide map under the question's id. A password must not end up there.
  const [secret, setSecret] = useState("");
  const [text, setText] = isSecret ? [secret, setSecret] : [draft, setDraft];
  // Blank text is accepted only if `required` is exactly false. Ordinary text is sent trimmed, a
  // password unchanged, since spaces may belong to it.
  return (
    <AnswerForm
      question={question}
      acceptLabel="Send"
      skipLabel="Skip"
      isReady={required === false || text.trim() !== ""}
      accept={async () => ({ data: { inputValue: isSecret ? text : text.trim() } })}
    >
      <TextField
        label={typeof label === "string" && label ? showHidden(label) : "Your answer"}
        placeholder={typeof placeholder === "string" ? placeholder : undefined}
        type={isSecret ? "password" : "text"}
        autoComplete="off"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
    </AnswerForm>
  );
}
