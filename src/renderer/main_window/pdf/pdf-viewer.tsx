/*
 * Shows a PDF under a toolbar for paging, zooming and searching. An effect opens a `PdfReader` on
 * the container element once that is mounted, and the reader is then handed down to the toolbar,
 * the search field and the cover. Those three read its state through `useStore` and send commands
 * back by calling its methods, so page, scale, matches and phase have one source. Until the reader
 * exists, only the empty page container is drawn. Shortcuts are caught on the outermost element,
 * which also hears keys pressed in the toolbar's fields.
 */
import { ChevronDown, ChevronUp, Lock, Minus, Plus } from "lucide-react";
import layerStyles from "pdfjs-dist/web/pdf_viewer.css?inline";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store.ts";
import { formatCount, formatShare } from "../formats/numbers.ts";
import { Button } from "../primitives/button.tsx";
import { cx } from "../primitives/cx.ts";
import { TextField } from "../primitives/field.tsx";
import { IconButton } from "../primitives/icon-button.tsx";
import { Spinner } from "../primitives/spinner.tsx";
import { Problem } from "../problems/problem.tsx";
import { PdfReader } from "./pdf-reader.ts";
import "./pdf-viewer.css";

/** The renderer's sheet also styles a viewer of its own, whose "sidebar" and "dialog" are not ours. */
const PAGE_STYLES = `@scope (.pdf-pages) {${layerStyles.replaceAll(":root", ":scope")}}`;

interface PdfViewerProps {
  readonly address: string;
  /** The one to show, for pages that follow something else. Without it they take the focus. */
  readonly page?: number;
}

/** Shows the document that a page of ours can load from this address. It fills the element around it. */
export default function PdfViewer({ address, page }: PdfViewerProps) {
  // Only whether a page is given counts for opening, not which one. Going from page 3 to page 4
  // leaves this true, so the effect below doesn't open the document again and only `goTo` runs.
  const isFollowing = page !== undefined;
  const container = useRef<HTMLDivElement>(null);
  const findField = useRef<HTMLInputElement>(null);
  // Undefined during the first render, because the reader needs the container element, which
  // exists only after that render is committed.
  const [reader, setReader] = useState<PdfReader>();
  useEffect(() => {
    const opened = new PdfReader(container.current!, address);
    setReader(opened);
    if (!isFollowing) container.current!.focus();
    // Runs when the address changes, when following starts or ends, and on unmount, so that each
    // reader opened here is closed before the next one takes over the same container.
    return () => opened.close();
  }, [address, isFollowing]);
  // Depends on the reader too: on the first run there is none yet and the call is skipped, then
  // `setReader` causes another run that passes on the page asked for.
  useEffect(() => {
    if (page !== undefined) reader?.goTo(page);
  }, [reader, page]);

  const hearKeys = (event: KeyboardEvent) => {
    // Without Ctrl or Cmd nothing is looked up, so a plain "0" or "f" can still be typed into the
    // toolbar's fields.
    const act = event.ctrlKey || event.metaKey ? KEYS[event.key] : undefined;
    if (!act || !reader) return;
    // Reached only for a shortcut that is handled here. Other keys keep their default action and
    // go on to the handlers further out.
    event.preventDefault();
    event.stopPropagation();
    act(reader, findField.current);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the shortcuts work wherever the focus is in the viewer
    <div className="flex h-full min-h-0 flex-col" onKeyDown={hearKeys}>
      <style href="pdf-pages" precedence="low">
        {PAGE_STYLES}
      </style>
      {reader && <Toolbar reader={reader} findField={findField} />}
      <div className="relative min-h-0 flex-1 bg-surface-2">
        {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it */}
        <div ref={container} role="document" tabIndex={0} aria-label="Pages" className="pdf-pages">
          <div className="pdfViewer" />
        </div>
        {reader && <Cover reader={reader} />}
      </div>
    </div>
  );
}

/**
 * Looked up by `event.key`, the character that the key yields. "=" zooms in as well as "+", since
 * on many keyboards "+" needs Shift. The table can stand below the component because it is read
 * only when a key is pressed, after the module has run.
 */
const KEYS: Readonly<Record<string, (reader: PdfReader, findField: HTMLInputElement | null) => void>> = {
  f: (_, findField) => findField?.select(),
  "+": (reader) => reader.zoom("in"),
  "=": (reader) => reader.zoom("in"),
  "-": (reader) => reader.zoom("out"),
  "0": (reader) => reader.zoom("fit"),
};

interface ToolbarProps {
  readonly reader: PdfReader;
  readonly findField: React.RefObject<HTMLInputElement | null>;
}

/**
 * With no pages the toolbar is only made invisible, so it keeps its height and the pages don't
 * jump when it appears. In the page field, "7" goes to page 7, while an empty text, "abc" or "0"
 * turns into NaN or 0 and falls back to the current page.
 */
function Toolbar({ reader, findField }: ToolbarProps) {
  const { page, pageCount, scale } = useStore(reader.state);
  return (
    <div role="toolbar" aria-label="Document" className={cx("pdf-toolbar", pageCount === 0 && "invisible")}>
      <label className="flex items-center gap-1.5 tabular-nums">
        <span className="sr-only">Page</span>
        <input
          // What is typed stays until it is entered; what is scrolled to takes its place.
          key={page}
          defaultValue={page}
          inputMode="numeric"
          onBlur={(event) => reader.goTo(Number(event.target.value) || page)}
          onKeyDown={(event) =>
            event.key === "Enter" && reader.goTo(Number(event.currentTarget.value) || page)
          }
          className="pdf-field w-12 text-center"
        />
        <span className="text-text-tertiary">of {formatCount(pageCount)}</span>
      </label>
      <div className="flex items-center">
        <IconButton icon={Minus} label="Smaller" shortcut="Mod+-" onClick={() => reader.zoom("out")} />
        <button
          type="button"
          title="Fit the window"
          onClick={() => reader.zoom("fit")}
          className="h-7 w-12 rounded-md text-center text-text-secondary tabular-nums hover:bg-surface-2"
        >
          {formatShare(scale)}
        </button>
        <IconButton icon={Plus} label="Larger" shortcut="Mod+=" onClick={() => reader.zoom("in")} />
      </div>
      <Find reader={reader} field={findField} />
    </div>
  );
}

function Find({ reader, field }: { reader: PdfReader; field: ToolbarProps["findField"] }) {
  const { matches } = useStore(reader.state);
  const [text, setText] = useState("");
  // The text is kept here as well as given to the reader, because `findNext` needs it again for
  // each step.
  const search = (next: string) => {
    setText(next);
    reader.find(next);
  };
  // Undefined matches show no message, whereas a total of 0 shows "Not found". With current 2 and
  // total 5 it reads "2 of 5". An empty field shows nothing, whatever matches the reader's state
  // still holds.
  const hasMatches = text !== "" && matches !== undefined && matches.total > 0;
  return (
    <search className="flex items-center gap-0.5">
      <span aria-live="polite" className="pr-2 text-xs text-text-tertiary tabular-nums">
        {text !== "" && matches && (hasMatches ? `${matches.current} of ${matches.total}` : "Not found")}
      </span>
      <input
        ref={field}
        type="search"
        aria-label="Find in document"
        placeholder="Find"
        value={text}
        onChange={(event) => search(event.target.value)}
        onKeyDown={({ key, shiftKey }) => {
          // Unlike the two buttons, Enter isn't held back when there are no matches.
          if (key === "Enter") reader.findNext(text, shiftKey ? "back" : "forward");
          if (key === "Escape") search("");
        }}
        className="pdf-field w-40"
      />
      <IconButton
        icon={ChevronUp}
        label="Previous match"
        disabled={!hasMatches}
        onClick={() => reader.findNext(text, "back")}
      />
      <IconButton
        icon={ChevronDown}
        label="Next match"
        disabled={!hasMatches}
        onClick={() => reader.findNext(text, "forward")}
      />
    </search>
  );
}

/** Lies over the pages until there are some. */
function Cover({ reader }: { reader: PdfReader }) {
  const { phase, error, isWrongPassword } = useStore(reader.state);
  const [password, setPassword] = useState("");
  // Must stay below the hooks, which React needs to be called in the same order on each render,
  // also once the document is open.
  if (phase === "open") return null;
  return (
    <div className="absolute inset-0 flex items-center justify-center bg-surface-2 p-6">
      {phase === "loading" && <Spinner className="size-5 text-text-tertiary" />}
      {phase === "failed" && <Problem what="The document could not be opened." error={error} />}
      {phase === "locked" && (
        <form
          className="flex w-72 flex-col gap-3"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the window anew.
            event.preventDefault();
            reader.unlock(password);
          }}
        >
          <TextField
            label="This document has a password"
            type="password"
            autoFocus
            value={password}
            error={isWrongPassword ? "That isn't its password. Try another one." : null}
            onChange={(event) => setPassword(event.target.value)}
          />
          <Button kind="primary" type="submit" icon={Lock} disabled={password === ""}>
            Open document
          </Button>
        </form>
      )}
    </div>
  );
}
