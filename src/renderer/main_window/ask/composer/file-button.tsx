import { Paperclip } from "lucide-react";
import { useRef } from "react";
import { IconButton } from "../../primitives/icon-button.tsx";

/** Lets the user choose files that go with the message. */
export function FileButton({ onFiles }: { readonly onFiles: (files: readonly File[]) => void }) {
  const input = useRef<HTMLInputElement>(null);
  return (
    <>
      <IconButton
        icon={Paperclip}
        label="Attach files or pictures"
        side="top"
        onClick={() => input.current?.click()}
      />
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          onFiles([...(target.files ?? [])]);
          // The same one may be wanted again.
          target.value = "";
        }}
      />
    </>
  );
}
