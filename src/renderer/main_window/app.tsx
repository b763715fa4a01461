import { useEffect } from "react";
import { ActivityFeed } from "./activity-feed.tsx";
import { announcePage } from "./announce-page.ts";
import mark from "./assets/mark.svg";
import { ErrorNotices } from "./error-notices.tsx";
import { Toasts } from "./toasts.tsx";

export function App() {
  // Runs after the effects of its children, which subscribe to the pushed channels.
  useEffect(announcePage, []);
  return (
    <div className="flex h-full flex-col">
      <header className="flex items-center gap-2.5 border-b border-border-subtle bg-surface-1 px-5 py-3">
        <img src={mark} alt="" className="size-6" />
        <span className="text-sm font-semibold tracking-wide">Kestrune</span>
      </header>
      <main className="flex min-h-0 flex-1 flex-col items-center overflow-y-auto px-6">
        <section className="my-auto max-w-md py-12 text-center">
          <img src={mark} alt="" className="mx-auto mb-6 size-16" />
          <h1 className="text-2xl font-semibold tracking-tight">Your records, in one private place</h1>
          <p className="mt-3 leading-relaxed text-text-secondary">
            Everything you bring here stays on this computer. Your vault is still empty.
          </p>
        </section>
        <ActivityFeed />
      </main>
      <ErrorNotices />
      <Toasts />
    </div>
  );
}
