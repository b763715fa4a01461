import "./styles/main.css";

// The window appears once the page is loaded: with its outline, while the interface is still being fetched.
void import("./start.tsx");
