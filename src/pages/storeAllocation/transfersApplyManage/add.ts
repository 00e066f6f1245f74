export { TransferRequest as default } from '../transfer-request'
