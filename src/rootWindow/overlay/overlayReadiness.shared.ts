/** Sent once by the overlay's bridge script, when the page has marked itself as drawn. */
export const OVERLAY_READY_CHANNEL = "overlay/ready";
export const OVERLAY_READY_ATTRIBUTE = "data-overlay-ready";
