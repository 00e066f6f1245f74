export { TransferApplication as default } from '../transfer-request'
