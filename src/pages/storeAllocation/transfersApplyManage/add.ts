export { TransferApplication as default } from '../transfer-application'
