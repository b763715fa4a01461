import { type ClipboardEvent, type KeyboardEvent, type RefObject, useId, useState } from "react";
import { CommandList, findCommands, optionId, type SlashCommand } from "./slash-commands.tsx";

interface MessageFieldProps {
  readonly field: RefObject<HTMLTextAreaElement | null>;
  readonly text: string;
  readonly placeholder: string;
  readonly commands: readonly SlashCommand[];
  readonly onChange: (text: string) => void;
  readonly onFiles: (files: File[]) => void;
  readonly onSend: () => void;
}

/** More is read better as a file, and written better without it. */
const MOST_PASTED_CHARS = 20_000;

/** Grows with what is typed. Enter sends it, and what begins with a slash may be a command. */
export function MessageField({ field, text, placeholder, commands, ...on }: MessageFieldProps) {
  const listId = useId();
  const [current, setCurrent] = useState(0);
  const found = findCommands(text, commands);
  const command = found[Math.min(current, found.length - 1)];
  const onKeyDown = (event: KeyboardEvent) => {
    // Enter then chooses among the signs that an input method offers.
    if (event.nativeEvent.isComposing || event.keyCode === 229) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (command && step) {
      setCurrent((found.indexOf(command) + step + found.length) % found.length);
    } else if (event.key === "Enter" && !event.shiftKey && !event.altKey) {
      if (command) command.run();
      else on.onSend();
    } else return;
    event.preventDefault();
  };
  const onPaste = (event: ClipboardEvent) => {
    const { files, types } = event.clipboardData;
    const pasted = event.clipboardData.getData("text/plain");
    const isLong = pasted.length > MOST_PASTED_CHARS;
    // Words copied from an office program come with a picture of themselves.
    if (files.length > 0 && !types.includes("text/plain")) on.onFiles([...files]);
    else if (isLong) on.onFiles([new File([pasted], "Pasted text.txt", { type: "text/plain" })]);
    else return;
    event.preventDefault();
  };
  return (
    <>
      {command && <CommandList id={listId} commands={found} current={found.indexOf(command)} />}
      <textarea
        ref={field}
        rows={1}
        aria-label="Message"
        aria-controls={command && listId}
        aria-activedescendant={command && optionId(listId, found.indexOf(command))}
        placeholder={placeholder}
        value={text}
        onChange={(event) => on.onChange(event.target.value)}
        onKeyDown={onKeyDown}
        onPaste={onPaste}
        className="field-sizing-content block max-h-[40vh] min-h-11 w-full resize-none bg-transparent px-3.5 pt-3 pb-1 text-base outline-none placeholder:text-text-tertiary"
      />
    </>
  );
}
