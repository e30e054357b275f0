/** How long tests wait for anything before they call it missing: as long as the busiest machine needs. */
export const PATIENCE_MS = 90_000;
