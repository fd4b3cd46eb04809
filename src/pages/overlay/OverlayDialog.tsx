import type { ReactNode } from "react";
import { Button, Dialog, type DialogProps, Modal, ModalOverlay } from "react-aria-components";
import { t } from "../../i18n/translate.shared.ts";
import { DIALOG_DISMISSALS, type OpenDialogKey } from "../../rootWindow/overlay/openDialog.shared.ts";
import { dispatch } from "../../store/store.shared.ts";
import { CloseIcon } from "../kit/icons.tsx";

interface OverlayDialogProps extends Omit<DialogProps, "children"> {
  readonly dialog: OpenDialogKey;
  readonly children: ReactNode;
}

/**
 * Escape, a backdrop click and the close button only dispatch the dismiss action. The main process then
 * closes the dialog.
 */
export function OverlayDialog({ dialog, children, ...props }: OverlayDialogProps) {
  return (
    <ModalOverlay
      className="backdrop"
      isOpen
      isDismissable
      onOpenChange={() => dispatch({ type: DIALOG_DISMISSALS[dialog] })}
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
