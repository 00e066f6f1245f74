import { openDialog } from '@/platform/dialogs'
import SelectCustomer from './SelectCustomer.vue'

type PickerProps = Parameters<typeof openDialog<typeof SelectCustomer>>[1]

/** Lets the user choose one of a few options, such as payment methods. Returns undefined if they close the picker. */
export const chooseOption = (props: PickerProps) => openDialog(SelectCustomer, props)
