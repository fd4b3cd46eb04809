/** Sent once by the overlay's bridge script, when the page sets `OVERLAY_READY_ATTRIBUTE` after rendering. */
export const OVERLAY_READY_CHANNEL = "overlay/ready";
export const OVERLAY_READY_ATTRIBUTE = "data-overlay-ready";
