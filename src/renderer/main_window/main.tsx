/*
 * Calls followSystemTheme and subscribes to debug events before it renders the app into the
 * element with the id “root”, which the page must contain.
 */
import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { SharedUiChannel } from "../../../shared/channels/shared-ui.ts";
import { App } from "./app.tsx";
import { bridge } from "./bridge.ts";
import { followSystemTheme } from "./follow-system-theme.ts";
import "./styles/main.css";

followSystemTheme();
// They come in development only.
bridge.on(SharedUiChannel.DEBUG_EVENTS, (event) => console.debug(event));
createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
