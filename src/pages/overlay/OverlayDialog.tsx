import type { ReactNode } from "react";
import { Button, Dialog, type DialogProps, Modal, ModalOverlay } from "react-aria-components";
import { t } from "../../i18n/translate.shared.ts";
import { type OpenDialogKey, OVERLAY_DIALOGS } from "../../rootWindow/overlay/openDialog.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { CloseIcon } from "../kit/icons.tsx";

interface OverlayDialogProps extends Omit<DialogProps, "children"> {
  readonly dialog: OpenDialogKey;
  readonly children: ReactNode;
}

/** Escape, a click beside it and its close button only report that the person is done with it. */
export function OverlayDialog({ dialog, children, ...props }: OverlayDialogProps) {
  return (
    <ModalOverlay
      className="backdrop"
      isOpen
      isDismissable
      onOpenChange={() => dispatch({ type: OVERLAY_DIALOGS[dialog].dismissedBy })}
    >
      <Modal className="popup">
        <Dialog {...props}>
          {children}
          <Button slot="close" className="close-button" aria-label={t("common.close")}>
            <CloseIcon />
          </Button>
        </Dialog>
      </Modal>
    </ModalOverlay>
  );
}
